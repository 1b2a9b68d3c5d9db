#pragma once

#include "core/base/Pixels.h"
#include "core/geometry/Camera2.h"
#include "core/geometry/SimpleObjMesh.h"

/// What lies behind a photograph's pixels: metres along the viewing axis, 0 where nothing is known, in a small image of the
/// photograph's shape. It is the depth as saved, whatever its confidence (`hasOffset`: see `readDepthFrame`), or that of
/// `mesh` where the frame has none. Empty when there is neither. For any thread.
PixelsF frameDepth(const FrameData& frame, const SimpleObjMesh& mesh, bool hasOffset);
