#pragma once

#include <Eigen/Core>
#include <cstdint>

namespace ar {

enum class Shape : uint8_t {
    Box,   ///< half sizes `half`
    Ring,  ///< a rectangle of half sizes half.x × half.y turned about the y axis at `radius`; 0 gives a cylinder
    Cone,  ///< balls of radius half.x at the bottom and half.z at the top, 2 half.y apart, and what lies between
};

enum class Paint : uint8_t {
    Plaster, Wallpaper, Planks, Wood, Lacquer, Fabric, Rug, Books, Painting, Brick, Terrazzo, Glaze, Print, Skin, Leaf, Metal, Glow
};

/// One analytic body of a simulated scene. Edges are rounded by `round` within the half sizes.
struct Solid {
    Shape shape = Shape::Box;
    Paint paint = Paint::Plaster;
    bool person = false;                 ///< part of a standing figure
    Eigen::Vector3f centre = Eigen::Vector3f::Zero();
    Eigen::Matrix3f localFromWorld = Eigen::Matrix3f::Identity();
    Eigen::Vector3f half = Eigen::Vector3f::Ones();
    float radius = 0;
    float round = 0;
    float blend = 0;                     ///< melts over this distance into the solid before it, and what that melted into
    int group = 0;                       ///< equal for solids that melt together; the scene counts them
    Eigen::Vector3f first = Eigen::Vector3f::Constant(0.6f);   ///< linear colours of the paint
    Eigen::Vector3f second = Eigen::Vector3f::Constant(0.3f);
    float scale = 1;                     ///< of the paint's pattern
    uint32_t grain = 0;                  ///< seeds the paint's noise: bodies of equal shape and paint differ by it

    Eigen::Vector3f extent() const {     ///< half sizes of the local bounding box
        if (shape == Shape::Box) return half;
        if (shape == Shape::Ring) return {radius + half.x(), half.y(), radius + half.x()};
        float widest = std::max(half.x(), half.z());
        return {widest, half.y() + widest, widest};
    }
};

}
