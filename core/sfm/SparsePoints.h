#pragma once

#include "core/scene/TriangleMesh.h"

#include <string>

/// Writes the points of a bundle file as a PLY file, with `as_icosahedra` each as a small body of that radius.
/// Returns 0, or 1 after a failure, which the log tells and which leaves no new file.
int bundle2ply(const std::string& bundle, const std::string& ply, int as_icosahedra = 0, float radius = 0);

/// An icosahedron of the vertex's colour in place of every vertex.
zol::TriangleMesh points_to_icosahedra(const zol::TriangleMesh& points, float radius);
