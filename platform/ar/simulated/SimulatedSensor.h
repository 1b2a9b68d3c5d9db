#pragma once

#include "platform/ar/Readings.h"
#include "platform/ar/simulated/SimulatedScene.h"

namespace ar {

/// What a tablet's camera and depth sensor see of a simulated scene.
/// Poses are worldFromCamera in AR axes: x right, y up, looking along -z.
class SimulatedSensor {
public:
    struct Options {
        int width = 1920, height = 1440;            ///< of the colour image
        int depthWidth = 256, depthHeight = 192;
        Offset offset = Offset::Constant;
        bool depthThroughCentres = false;  ///< see DepthReading
        float depthNoise = 0;              ///< 1: as strong as a tablet's
        float imageNoise = 0;              ///< 1: as in a lit room
        float exposureSwing = 0;           ///< 0.3: photographs up to 30 % brighter and darker than the first, each unlike the one before
        float exposureDrift = 0;           ///< the same, but slowly, and the white balance wanders along
        int driftFrames = 100;             ///< from one bright time to the next
        float falloff = 0;                 ///< 0.3: that much less light in the corners
        float motionBlur = 0;              ///< seconds the shutter stays open; needs `velocityPose`
        uint32_t seed = 1;
    };

    SimulatedSensor(std::shared_ptr<const SimulatedScene> scene, Options options);
    explicit SimulatedSensor(std::shared_ptr<const SimulatedScene> scene) : SimulatedSensor(std::move(scene), Options()) {}

    /// In pixels of the colour image; whole numbers are the middles of pixels.
    Eigen::Matrix3f intrinsics() const;
    /// The same camera for a renderer: clip space from camera, near 1 mm, far 1 km.
    Eigen::Matrix4f projection() const;

    /// The photograph (RGB) of frame number `frame`, which chooses noise and exposure.
    /// `poseAtEnd` is the pose when the shutter closes, for motion blur.
    Pixels8 colour(const Eigen::Matrix4f& worldFromCamera, uint32_t frame = 0, const Eigen::Matrix4f* poseAtEnd = nullptr) const;
    float exposure(uint32_t frame) const;
    /// What the white balance makes of red, green and blue.
    Eigen::Array3f balance(uint32_t frame) const;

    Depth depth(const Eigen::Matrix4f& worldFromCamera, uint32_t frame = 0) const;
    /// Position on the colour image through which a depth pixel looks.
    Eigen::Vector2f colourPixel(int depthX, int depthY) const;

    const SimulatedScene& scene() const { return *scene_; }
    const Options& options() const { return options_; }

private:
    std::shared_ptr<const SimulatedScene> scene_;
    Options options_;
};

}
