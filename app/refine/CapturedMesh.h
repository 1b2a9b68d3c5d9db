#pragma once

#include "app/storage/Scan.h"
#include "core/geometry/SimpleObjMesh.h"

/// A scan's surface where it was captured, whose photographs it fits: the refined or captured mesh, else the textured one put
/// back from where it was edited to. Empty when none can be read.
SimpleObjMesh capturedMesh(const Scan& scan);
