#pragma once

#include "core/geometry/FrameLoader.h"
#include "core/geometry/SimpleObjMesh.h"

#include <span>

namespace tex {

/// The photographs of a scan from which a mesh can be textured. `positions` holds three coordinates a vertex.
/// Throws std::runtime_error with a sentence for the user when there are none, or when the mesh can't be what they show,
/// for instance because its unit isn't the metre.
LoadedFrames load_photographs(std::span<const float> positions, const std::string& frames_dir, const std::string& images_dir);

/// Turns the faces of a mesh that the photographs see from behind: it came inside out, and each face shows only its front.
void turn_towards_cameras(std::vector<uint32_t>& faces, std::span<const float> positions, const LoadedFrames& frames, const Job& job);

/// Tells the user how many frames were left out, `damaged` of them once their photographs were read.
/// Throws std::runtime_error when those are most.
void tell_left_out(const LoadedFrames& frames, size_t damaged, const Job& job);

}
