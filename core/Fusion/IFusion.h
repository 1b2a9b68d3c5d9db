#pragma once

#include "core/base/Job.h"
#include "core/geometry/DepthFiles.h"
#include "core/geometry/SaveAnchorReturnInfo.h"

#include <Eigen/Core>
#include <mutex>
#include <string>

/// How an engine is set up. Lengths in metres, images in pixels.
struct FusionSetupArgs {
    Eigen::Vector3i volume_size{512, 400, 512};  ///< voxels of the dense volume
    float voxel_scale = 0.009f;                  ///< edge of a voxel
    float truncation_distance = 0.054f;
    int image_width = 0, image_height = 0;       ///< what the intrinsics belong to: the colour image while live
    float focal_x = 0, focal_y = 0;
    float principal_x = 0, principal_y = 0;
    int depth_width = 0, depth_height = 0;
    int render_width = 0, render_height = 0;     ///< of the predicted pictures
    Eigen::Matrix4f initial_pose = Eigen::Matrix4f::Identity();  ///< AR camera to world
    bool use_weird_depth_offset = false;         ///< take 35 mm off every live depth
};

/// The last finished picture of an engine. It can't change while this lives, so let go of it
/// before anything else is asked of the engine.
/// `data` is the same address every time.
struct ColorRenderBuffer {
    std::unique_lock<std::mutex> lock;
    int width = 0, height = 0;
    const uint8_t* bytes = nullptr;              ///< RGBA of `OVFusion`, alpha 0 where no surface is seen
    const float* floats = nullptr;               ///< the same as 0 to 1 of `Fusion`
};

/// The record for a scan that begins with `first`, whose intrinsics belong to images of the size `image`. `dense` is for `Fusion`.
FusionSetupArgs fusionSetup(const DepthFrame& first, ImageSize image, float voxelScale, bool dense);

/// Saved depth to be fused again, see `readDepthFrame`. What lies beyond 6 m is left out. Fails for more than 16 million pixels.
Result<DepthFrame> load_depth_image(const FrameData& frame, int minConfidence, bool hasOffset);
/// Makes saved depth of any size fit an engine that was set up with other saved depth.
void fitToSetup(DepthFrame& saved, const FusionSetupArgs& args);

/// A live engine: depth frames go in, pictures of the surface come out, and a mesh at the end.
/// All poses are AR camera to world. Work runs on a thread of the engine in the order of the calls,
/// which may come from any thread; only `saveMesh` and `finish` wait for it.
class IFusion {
public:
    virtual ~IFusion() = default;

    /// Once, before all others.
    virtual void setup(const FusionSetupArgs& args) = 0;
    /// Takes a frame's depth in. False when the frame was dropped because the one before isn't done, or because it has no depth.
    virtual bool integrate(const DepthFrame& frame) = 0;
    /// Draws the surface as seen from the pose. Ignored while an earlier picture is still being drawn.
    virtual void surfacePrediction(const Eigen::Matrix4f& worldFromCamera) = 0;
    virtual ColorRenderBuffer getColorRenderBuffer() = 0;
    virtual FusionSetupArgs fusionParams() const = 0;
    virtual void setMaxDepth(float metres) = 0;
    /// Writes the surface as an OBJ file. `success` is 1 for a written file, even one without faces;
    /// else `job` has the reason.
    virtual SaveAnchorReturnInfo saveMesh(const std::string& path, const Job& job = {}) = 0;
    /// Returns when everything given so far is done.
    virtual void finish() = 0;
};

/// The last picture as an RGBA image.
Pixels8 predictedPicture(IFusion& engine);
