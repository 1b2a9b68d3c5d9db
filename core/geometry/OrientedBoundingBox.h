#pragma once

#include <Eigen/Core>

#include <array>
#include <functional>
#include <utility>
#include <vector>

/// A box of any orientation, kept as its eight corners. Corners 0 to 3 go around the bottom, 4 to 7 lie
/// above them: width is 0→1, length 0→3, height 0→4. Faces are numbered 0 to 5 (four sides, bottom, top),
/// handles 0 to 19: the corners, then the midpoints of the edges.
/// Everything else is computed from the corners when asked for.
class OrientedBoundingBox {
public:
    using Vector3 = Eigen::Vector3f;
    using Axis = std::pair<Vector3, float>;  ///< unit direction and length

    static const std::array<std::array<int, 2>, 12> edgeCorners;     ///< of handle 8 + i
    static const std::array<std::array<int, 4>, 6> faceCorners;
    static const std::array<std::array<int, 4>, 6> faceEdges;        ///< handles
    static const std::array<std::array<int, 3>, 8> cornerNeighbours;
    static const std::array<std::vector<int>, 20> handleFaces;

    std::array<Vector3, 8> points;  ///< metres, in the coordinates of the model
    /// Called after every operation that moves corners, except `offsetFace`: redraws the box. Not stored.
    std::function<void()> changed;

    explicit OrientedBoundingBox(const std::array<Vector3, 8>& corners) : points(corners) {}

    Axis widthAxis() const { return axisTo(1); }
    Axis heightAxis() const { return axisTo(4); }
    Axis lengthAxis() const { return axisTo(3); }
    Vector3 center() const;

    /// World from face: x and y along the face's edges, z outward, the origin in its middle.
    Eigen::Matrix4f faceTransform(int face) const;
    /// Extents along the x and y of `faceTransform`.
    Eigen::Vector2d faceSize(int face) const;
    Vector3 faceNormal(int face) const;
    Vector3 handlePosition(int handle) const;
    /// From a corner into one of its faces, halfway between the two edges there.
    Vector3 cornerBisector(int corner, int face) const;

    void translate(const Vector3& offset);
    void applyTransform(const Eigen::Matrix4f& transform);
    void rotate(const Vector3& pivot, const Vector3& axis, float radians);
    /// Pushes every face outward (inward when negative).
    void offsetFace(float metres);
    /// Moves one face along its normal, outward when positive. It stops a millimetre before the opposite one, since a
    /// flat box has no axes left; where it `mayPass`, only when it would end right there.
    void moveFace(int face, float metres, bool mayPass = false);
    /// Renumbers the corners by a quarter turn; the box stays where it is.
    void rotateCornerOrder();
    /// Renumbers the corners so that the length axis points along `direction` as well as it can.
    void alignLengthAxis(const Vector3& direction);

private:
    Axis axisTo(int corner) const;
    void tell() const { if (changed) changed(); }
};
