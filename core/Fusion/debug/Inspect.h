#pragma once

#include "core/base/Result.h"
#include "core/geometry/FrameLoader.h"

#include <filesystem>

/// Each fuses the saved depth of some frames once more, all of it (`hasOffset`: see `readDepthFrame`), and writes what shows
/// how the engine works into the folder `out`. Pictures show the latest frame and are replaced with every frame; meshes come
/// at the end, in the frames' world. Frames without readable depth are left out. Cancelling is a failure, too.

/// `OVFusion`: "max_z_OV.png" is how far it searches for surfaces (blue near, red 3 m), "rgb_OV_cpu.png" its picture.
Result<void> inspectHashed(const LoadedFrames& frames, bool hasOffset, const std::filesystem::path& out, const Job& job = {});

/// The dense engine: "raycast_normal.jpg" (x, y, z as red, green, blue), its mesh as "tsdf.obj", and with vertices where
/// the distance is 0 as "tsdf_smooth.obj".
Result<void> inspectDense(const LoadedFrames& frames, bool hasOffset, const std::filesystem::path& out, const Job& job = {});

/// `ReferenceGrid`, 3 m wide from half a metre before the first camera: the voxels near the surface as "tsdf_old.ply", the surface
/// as "tsdf_old.obj", and with vertices where the distance is 0, then smoothed, as "tsdf_mc2.obj".
Result<void> inspectGrid(const LoadedFrames& frames, bool hasOffset, const std::filesystem::path& out, const Job& job = {});

/// The same grid, for a recorded sequence: only its voxels near the surface, as "tsdf.ply", in the first camera's coordinates.
Result<void> processFrames(const LoadedFrames& frames, const std::filesystem::path& out, const Job& job = {});
