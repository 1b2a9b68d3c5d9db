#pragma once

#include "core/base/Pixels.h"
#include "core/geometry/MeshAnchors.h"

#include <Eigen/Core>
#include <span>

namespace capture {

/// The live picture while it is put together: a camera image, with what was captured drawn over it.
class Canvas {
public:
    struct Look {
        Eigen::Vector3f colour{0.6f, 0.8f, 0.6f};
        float tint = 0.15f;              ///< how much of the colour covers the camera image
        bool shaded = false;             ///< by the angle to the viewer
        float lines = 0;                 ///< how clearly the triangles' edges show
        Eigen::Vector3f lineColour{1, 1, 1};
    };

    /// `intrinsics` belong to a picture of this size; the pose is in AR camera axes.
    Canvas(int width, int height, const Eigen::Matrix3f& intrinsics, const Eigen::Matrix4f& worldFromCamera);

    /// The camera image, dimmed. What is drawn later shows it at full brightness.
    void setCamera(const Pixels8& image, float lightness);
    void drawMesh(std::span<const float> positions, std::span<const uint32_t> faces, const Eigen::Matrix4f& worldFromModel, const Look& look);

    struct Point {
        Eigen::Vector3f position, colour;
    };
    /// `size` in pixels at one metre.
    void drawPoints(size_t count, const std::function<bool(size_t, Point&)>& point, float size);

    Pixels8 image;   ///< RGB

private:
    struct Corner {
        float x, y, inverseDepth;
    };
    Pixels8 camera_;
    std::vector<float> nearness_;   ///< 1 / depth of what was drawn
    Eigen::Matrix3f intrinsics_;
    Eigen::Matrix4f cameraFromWorld_;
};

}
