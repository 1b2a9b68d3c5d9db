#pragma once

#include "core/base/Pixels.h"

#include <Eigen/Core>
#include <cmath>
#include <cstdint>
#include <memory>
#include <mutex>
#include <optional>
#include <span>
#include <vector>

namespace view3d {

struct Box {
    Eigen::Vector3f low = Eigen::Vector3f::Constant(INFINITY), high = Eigen::Vector3f::Constant(-INFINITY);

    bool empty() const { return low.x() > high.x(); }
    Eigen::Vector3f center() const { return empty() ? Eigen::Vector3f(0, 0, 0) : Eigen::Vector3f((low + high) / 2); }
    float radius() const { return empty() ? 0 : (high - low).norm() / 2; }  ///< of the sphere around it
    Eigen::Vector3f corner(int i) const { return {(i & 1 ? high : low).x(), (i & 2 ? high : low).y(), (i & 4 ? high : low).z()}; }  ///< 0 to 7
    void add(const Eigen::Vector3f& point) { low = low.cwiseMin(point), high = high.cwiseMax(point); }
    void add(const Box& other) { low = low.cwiseMin(other.low), high = high.cwiseMax(other.high); }
};

/// A half line; `direction` needn't have length 1.
struct Ray {
    Eigen::Vector3f origin, direction;
};

struct GeometryHit {
    float distance;        ///< in multiples of the ray's direction
    Eigen::Vector3f point;
    Eigen::Vector3f normal;  ///< of the triangle, length 1, towards the ray's origin; zero for a point
    uint32_t element;      ///< number of the triangle or point
};

enum class Primitive { Triangles, Points };

/// What a geometry is made of. Colours and normals are packed as the graphics card takes them.
template <template <class> class Array>
struct GeometryArrays {
    Primitive primitive = Primitive::Triangles;
    Array<float> positions;          ///< x, y, z per vertex
    Array<uint32_t> normals;         ///< packNormal() per vertex, or empty
    Array<uint32_t> colors;          ///< packColor() per vertex, or empty
    Array<float> texcoords;          ///< u, v per vertex, or empty
    Array<uint32_t> indices;         ///< three per triangle; unused for points
    float pointSize = 0;             ///< metres; 0 takes the usual distance between neighbours
    bool texcoordsFromBottom = false;   ///< v = 0 at the image's bottom, not at its top
};
template <class T> using OwnArray = std::vector<T>;
template <class T> using ArrayView = std::span<const T>;
using GeometryData = GeometryArrays<OwnArray>;
using GeometryView = GeometryArrays<ArrayView>;   ///< of arrays that belong to others

uint32_t packNormal(const Eigen::Vector3f& unit);
Eigen::Vector3f unpackNormal(uint32_t packed);
uint32_t packColor(float red, float green, float blue, float alpha = 1);
inline uint32_t packColor(const Eigen::Matrix<uint8_t, 3, 1>& bytes) { return uint32_t(bytes[0]) | uint32_t(bytes[1]) << 8 | uint32_t(bytes[2]) << 16 | 0xffu << 24; }

/// Something drawable. It never changes, so that threads and nodes share it; its copy on
/// the graphics card and its search tree are made at first use and end with it.
class Geometry {
public:
    explicit Geometry(GeometryData data);
    /// Draws from the arrays of `owner`, which it keeps alive. They must not change any more.
    Geometry(const GeometryView& data, std::shared_ptr<const void> owner);
    ~Geometry();

    const GeometryView& data() const { return data_; }
    const Box& bounds() const { return bounds_; }
    size_t numVertices() const { return data_.positions.size() / 3; }
    size_t numElements() const {
        return data_.primitive == Primitive::Points ? numVertices() : data_.indices.size() / 3;
    }
    Eigen::Vector3f position(size_t vertex) const { return Eigen::Map<const Eigen::Vector3f>(&data_.positions[vertex * 3]); }

    /// The nearest hit in front of the ray's origin, nearer than `limit`; on request only of faces towards the ray. A point counts as hit when the ray
    /// passes within `pointRadius` metres of it, and `pointAngle` more for each metre along the ray.
    std::optional<GeometryHit> hit(const Ray& ray, bool bothSides = true, float limit = INFINITY, float pointAngle = 0.01f,
                                   float pointRadius = 0) const;

    /// Builds the search tree now, for instance on a worker, so that the first hit test needn't.
    void prepareHits() const;

private:
    explicit Geometry(std::shared_ptr<const GeometryData> data);

    struct Tree;
    std::shared_ptr<const void> owner_;
    GeometryView data_;
    Box bounds_;
    mutable std::once_flag treeMade_;
    mutable std::unique_ptr<Tree> tree_;
};
using GeometryPtr = std::shared_ptr<const Geometry>;

/// A mesh of roughly `faces` faces that looks the same from where `detail` metres are less than a pixel or two.
struct CoarseGeometry {
    GeometryPtr geometry;
    float detail;
};
CoarseGeometry coarser(const Geometry& mesh, size_t faces);

/// The triangles with corners of their own, so that a shader can tell their edges. Normals are smooth.
GeometryPtr wireGeometry(const std::vector<float>& positions, const std::vector<uint32_t>& indices);

/// Smooth vertex normals, weighted by angle and area. Vertices at the same place share one normal,
/// so that the seams of a texture don't show.
std::vector<uint32_t> smoothNormals(const std::vector<float>& positions, const std::vector<uint32_t>& indices,
                                    bool joinSamePlace);

/// An image on the surface of nodes. It never changes; its mipmaps are made at construction, off the drawing thread.
class Texture {
public:
    /// Takes 1, 3 or 4 channels; 4 need no conversion. It gets so many mipmaps, its own size among them; one that is
    /// shown at about its own size needs no more.
    explicit Texture(Pixels8 image, int mipmaps = 32);
    int width() const { return width_; }
    int height() const { return height_; }

private:
    friend class Gl;
    int width_, height_;
    /// 4 channels, halved down to one pixel. The renderer empties them once the card has its copy,
    /// as a scan's texture takes 350 MB.
    mutable std::vector<Pixels8> levels_;
};
using TexturePtr = std::shared_ptr<const Texture>;

}
