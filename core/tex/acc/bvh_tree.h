#pragma once

#include <Eigen/Core>
#include <array>
#include <cstdint>
#include <vector>

namespace acc {

struct Ray {
    Eigen::Vector3f origin, direction;  ///< of unit length
    float min_distance, max_distance;
};

struct Hit {
    float distance;
    uint32_t face;
    Eigen::Vector3f weights;  ///< of the face's corners
};

/// The triangles of a mesh, arranged for asking what a ray meets. Queries may run on any number of threads.
class BVHTree {
public:
    /// `faces` holds three vertices per triangle.
    BVHTree(const std::vector<uint32_t>& faces, const std::vector<Eigen::Vector3f>& vertices);

    /// The nearest triangle between the ray's distances; both sides of a triangle count.
    bool first_hit(const Ray& ray, Hit& hit) const;
    /// Whether there is any triangle between the ray's distances. Faster than `first_hit`.
    bool any_hit(const Ray& ray) const;

private:
    using Float4 = float __attribute__((vector_size(16)));
    struct Node {
        std::array<Float4, 6> bounds;   // low x, y, z and high x, y, z of up to four children
        std::array<uint32_t, 4> first;  // a child's node, or its first triangle
        std::array<uint32_t, 4> count;  // triangles of a leaf, 0 for a node
    };
    struct Triangle {
        Eigen::Vector3f corner, edge1, edge2;
        uint32_t face;
    };
    class Builder;

    template <bool any>
    bool traverse(const Ray& ray, Hit& hit) const;

    std::vector<Node> nodes_;
    std::vector<Triangle> triangles_;
};

}
