#pragma once

#include "app/recording/PointRing.h"
#include "core/geometry/SimpleObjMesh.h"
#include "platform/ar/Frame.h"
#include "platform/scene/Renderer.h"

#include <map>
#include <memory>
#include <vector>

namespace capture {

/// An earlier scan's mesh or cloud shown in place during a capture.
struct Reference {
    SimpleObjMesh mesh;   ///< without faces: a cloud
    Eigen::Matrix4f transform = Eigen::Matrix4f::Identity();   ///< session from mesh
    Eigen::Vector3f color{1, 1, 1};
    std::atomic<bool> isHidden = false;
    view3d::GeometryPtr drawn;   ///< made by the first picture
};

/// What was captured, as things to draw over the camera image. It keeps what hasn't changed since the last picture.
class Overlay {
public:
    enum class Look { Wires, Squares };

    /// The surface that the session has found: what it covers shows through, under fine lines.
    void addSurface(view3d::Frame& picture, const ar::Frame& frame, Look look);
    void addPoints(view3d::Frame& picture, const PointRing& ring);
    static void addReference(view3d::Frame& picture, Reference& reference);

private:
    std::vector<std::shared_ptr<const MeshAnchor>> anchors_;
    struct Piece {
        view3d::GeometryPtr surface, hull;
    };
    std::map<std::shared_ptr<const MeshAnchor>, Piece> pieces_;   ///< by anchor
    struct Part {
        uint64_t changes = 0;
        view3d::GeometryPtr points;
    };
    std::vector<Part> parts_;   ///< of the ring
};

}
