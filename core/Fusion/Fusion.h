#pragma once

#include "core/Fusion/DensePipeline.h"
#include "core/Fusion/LiveEngine.h"

#include <memory>

/// The live engine with a fixed volume around the first camera. Meshes lie in the AR world.
class Fusion : public LiveEngine {
public:
    ~Fusion() override { finish(); }

    void setup(const FusionSetupArgs& args) override;
    bool integrate(const DepthFrame& frame) override;
    ColorRenderBuffer getColorRenderBuffer() override;
    SaveAnchorReturnInfo saveMesh(const std::string& path, const Job& job = {}) override;
    /// This engine has no limit.
    void setMaxDepth(float) override {}

    /// From an AR pose to the engine's volume, in image axes.
    Eigen::Matrix4f arkitToInternal(const Eigen::Matrix4f& worldFromCamera) const;

private:
    const VoxelVolume& volume() const override { return pipeline_->volume(); }
    CameraParameters camera() const override;
    Eigen::Matrix4f volumeFromCamera(const Eigen::Matrix4f& worldFromCamera) const override { return arkitToInternal(worldFromCamera); }
    int leastWeight() const override { return 2 * sureWeight; }
    void show(const std::vector<Eigen::Array4f>& colors) override;

    std::unique_ptr<kinectfusion::Pipeline> pipeline_;
    Eigen::Vector3f volumeFromWorld_ = Eigen::Vector3f::Zero();  ///< a translation
    PixelsF image_;                                              ///< RGBA, 0 to 1
};
