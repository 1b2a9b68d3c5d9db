#pragma once

#include "core/Fusion/DepthView.h"
#include "core/base/Pixels.h"

/// What a pixel shows of a volume.
struct SurfacePoint {
    Eigen::Vector3f position = Eigen::Vector3f::Zero();  ///< in voxels
    Eigen::Vector3f normal = Eigen::Vector3f::Zero();  ///< towards the camera's side; 0 where no surface is seen
    float weight = 0;                                  ///< frames that saw it
};

/// Looks at a volume from a pose in image axes, through every pixel of the camera's image.
void raycast(const VoxelVolume& volume, const CameraParameters& camera, const Eigen::Matrix4f& worldFromCamera,
             std::vector<SurfacePoint>& image);

/// How far into the picture `raycast` looks, in metres, by tile of `rangeTile` × `rangeTile` pixels; 0 where it finds nothing.
constexpr int rangeTile = 8;
PixelsF searchedDepths(const VoxelVolume& volume, const CameraParameters& camera, const Eigen::Matrix4f& worldFromCamera);

/// Draws what `raycast` saw as matt clay lit from the camera, RGBA from 0 to 1. Alpha grows to 1 while the
/// first `fullWeight` frames agree on the surface.
void paintSurface(const std::vector<SurfacePoint>& image, int width, const Eigen::Matrix4f& worldFromCamera, float fullWeight,
                  std::vector<Eigen::Array4f>& colors);
