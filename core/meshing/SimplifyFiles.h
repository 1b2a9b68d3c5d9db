#pragma once

#include "core/base/Job.h"
#include "core/geometry/SaveAnchorReturnInfo.h"

#include <string>

// Simplifying from OBJ file to OBJ file, all in the frame of `editMeshFile`. Input and output may be the same file.

/// The fast way; materials stay with their faces. The first keeps vertices on open edges where they are, if asked.
SaveAnchorReturnInfo simplify_mesh_file(const std::string& input, const std::string& output, bool keepBorder, float fraction, const Job& job = {});
SaveAnchorReturnInfo SimplifyMeshFile(const std::string& input, const std::string& output, float fraction, const Job& job = {});

/// Most faces go by the fast way, the rest by edge collapse in order of cost.
SaveAnchorReturnInfo SimplifyMeshFileCombo(const std::string& input, const std::string& output, float fraction, const Job& job = {});

/// Edge collapse in order of cost, down to a share of the faces.
SaveAnchorReturnInfo SimplifyMeshFileVCG(const std::string& input, const std::string& output, float fraction, const Job& job = {});

/// OpenMesh's decimation, down to a share of the vertices: the first seeks triangles of good shape and turns no
/// face by more than 15 degrees, so it may stop early; the second goes by quadric error.
SaveAnchorReturnInfo EqualizeMeshFaces(const std::string& input, const std::string& output, float fraction, const Job& job = {});
SaveAnchorReturnInfo SimplifyMeshFileOpenMesh(const std::string& input, const std::string& output, float fraction, const Job& job = {});

/// For meshes of many millions of faces: today the fast way, which works on their parts side by side.
SaveAnchorReturnInfo SimplifyMeshFileChunks(const std::string& input, const std::string& output, float fraction, const Job& job = {});
