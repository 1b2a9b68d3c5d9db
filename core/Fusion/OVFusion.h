#pragma once

#include "core/Fusion/HashedVolume.h"
#include "core/Fusion/LiveEngine.h"

#include <memory>

enum DepthMaskMode : int32_t {
    DepthMaskModeNone = 0,
    DepthMaskModeSaliency = 1,      ///< only what the saliency map marks, while there is one
    DepthMaskModeSegmentation = 2,  ///< only what the segmentation image marks, while there is one
    DepthMaskModeCenter = 3,        ///< only a disc in the middle of the picture
};

/// The usual live engine: an endless volume that grows with the scan. Meshes lie in the AR world.
class OVFusion : public LiveEngine {
public:
    ~OVFusion() override { finish(); }

    void setup(const FusionSetupArgs& args) override;
    bool integrate(const DepthFrame& frame) override;
    ColorRenderBuffer getColorRenderBuffer() override;
    /// The result's `offset` moves the mesh's middle to the origin.
    SaveAnchorReturnInfo saveMesh(const std::string& path, const Job& job = {}) override;

    /// The farthest depth that is fused: 6 m until set.
    void setMaxDepth(float metres) override { maxDepth_ = metres; }
    /// The least confidence that is fused, 0 to 2.
    void setConfidenceThreshold(int confidence) { leastConfidence_ = confidence; }
    void setDepthMaskMode(DepthMaskMode mode) { maskMode_ = mode; }
    DepthMaskMode depthMaskMode() const { return maskMode_; }
    /// Masks for the next frames, of any size over the whole picture: 0 to 1, kept from 0.5; 0 to 255, kept from 50.
    void setSaliencyBuffer(PixelsF map);
    void nullSaliencyBuffer() { setSaliencyBuffer({}); }
    void setSegmentationBuffer(Pixels8 image);
    /// How much of the volume's capacity is used, 0 to 1.
    float voxelFillRatio() const { return fillRatio_; }

    /// How far a picture from this pose looks into the volume, in metres by tile of its pixels: see `searchedDepths`.
    PixelsF getRangeImage(const Eigen::Matrix4f& worldFromCamera);

    /// The depth that is fused of a frame: 0 where a limit or mask takes it out.
    /// `others` gets what only the saliency map takes out; it stays empty without a map.
    PixelsF maskedDepth(const DepthFrame& frame, PixelsF* others = nullptr) const;

private:
    const VoxelVolume& volume() const override { return *volume_; }
    CameraParameters camera() const override { return camera_; }
    Eigen::Matrix4f volumeFromCamera(const Eigen::Matrix4f& worldFromCamera) const override;
    int leastWeight() const override { return 4 * sureWeight; }
    void show(const std::vector<Eigen::Array4f>& colors) override;

    std::unique_ptr<hashedfusion::HashedVolume> volume_;
    CameraParameters camera_;                      ///< of the last frame
    Pixels8 image_;                                ///< RGBA
    std::atomic<float> maxDepth_ = 6, fillRatio_ = 0;
    std::atomic<int> leastConfidence_ = 0;
    std::atomic<DepthMaskMode> maskMode_ = DepthMaskModeNone;
    bool wantsObjectOnly_ = true;                  ///< since the first frame
    int framesLeftOut_ = 0;
    mutable std::mutex masks_;
    PixelsF saliency_;
    Pixels8 segmentation_;
};
