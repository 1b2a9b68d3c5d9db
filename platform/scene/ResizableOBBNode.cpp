/*
 * Lets the user reshape and turn a box in a 3D view by touch, while the mesh inside shows what the
 * box cuts off. The box's corner points are the state that everything works on: a drag changes
 * them, and updateGeometry then derives plates, knobs, edges, ring, grid and the shader's matrix
 * from them. Sizes on the screen come last, in updateScaleForCamera, which also runs by itself
 * when the camera moves. Taps leave the points alone and change just which face is selected.
 */
#include "platform/scene/ResizableOBBNode.h"

#include "platform/scene/ScreenRays.h"
#include "platform/scene/Shapes.h"

#include <algorithm>
#include <cmath>

using namespace view3d;
using Eigen::Matrix4f;
using Eigen::Vector2f;
using Eigen::Vector3f;

namespace {
constexpr Color plain{0.75f, 0.88f, 1}, picked = systemOrange;
constexpr float handleSize = 15, ringWidth = 3, fingerWidth = 18;   // radii in points of the view
// Higher orders are drawn later, so the plates come after the mesh and the faint knobs after the
// plates.
constexpr int aboveMesh = 20, knobOrder = 110;

Vector3f above(const Vector3f& point, float y) { return {point.x(), y, point.z()}; }
}

/// A face's plate, which takes taps, with a knob in its middle for taps and drags.
class ResizableOBBNode::Handle : public SCNTouchableDelegateNode {
public:
    // Ball and tip are built for a ball of radius 1, so the knob's scale is the ball's radius in
    // metres. The plate is a unit square that updateGeometry stretches to the face.
    Handle(ResizableOBBNode& box, int face) : SCNTouchableDelegateNode("face_handle"), face(face), box_(box) {
        static const GeometryPtr square = planeGeometry(1, 1), ball = sphereGeometry(1), tip = coneGeometry(0, 0.7f, 1.1f);
        plate->setGeometry(square);
        plate->changeMaterial([](Material& m) { m.lit = m.writesDepth = false, m.doubleSided = true; });
        plate->setRenderingOrder(aboveMesh);
        addChild(plate);
        for (const bool through : {false, true}) {     // a faint one shows through the mesh
            auto part = [&](const GeometryPtr& geometry) {
                auto node = std::make_shared<Node>();
                node->setGeometry(geometry);
                // The solid copy takes part in the depth test, the faint one neither reads nor
                // writes depth. The alpha set here is also what select later keeps for each part.
                node->changeMaterial([&](Material& m) { m.color.alpha = through ? 0.3f : 1, m.readsDepth = m.writesDepth = !through; });
                node->setRenderingOrder(through ? knobOrder : 0);
                knob->addChild(node);
                return node;
            };
            part(ball);
            auto arrow = part(tip);     // outward: the way the face goes
            // A quarter turn about x takes the y axis to z, which is the face's outward direction
            // in the knob's frame.
            arrow->setRotation(Eigen::Quaternionf(Eigen::AngleAxisf(float(M_PI) / 2, Vector3f::UnitX())));
            arrow->setPosition({0, 0, 1.7f});
        }
        addChild(knob);
        select(false);
    }

    /// Over plates of nearer faces a knob comes first: it can be seen through them.
    bool shouldHandle(const Hit& hit, TouchInteraction interaction, const Vector2f& point) override {
        if (interaction == TouchInteraction::doubleTap) return false;
        if (hit.node != plate) return true;
        if (interaction == TouchInteraction::drag) return false;
        // The first hit may be a plate with a knob behind it, so all hits under the finger are
        // looked through. Ball and tip are both direct children of a knob, hence the test of the
        // parent.
        const auto hits = box_.sceneView_.hitTest(point);
        return std::none_of(hits.begin(), hits.end(), [&](const Hit& other) {
            return std::any_of(box_.handles_.begin(), box_.handles_.end(), [&](auto& handle) { return other.node->parent() == handle->knob.get(); });
        });
    }

    // Sets the flag and the colours of this handle alone. To keep one face selected at most, go
    // through setSelectedHandle.
    void select(bool on) {
        isSelected = on;
        const Color color = on ? picked : plain;
        plate->changeMaterial([&](Material& m) { m.color = color.withAlpha(on ? 0.14f : 0.05f); });
        for (const NodePtr& part : knob->children()) part->changeMaterial([&](Material& m) { m.color = color.withAlpha(m.color.alpha); });
    }

    const int face;
    bool isSelected = false;
    const NodePtr plate = std::make_shared<Node>("face_plate"), knob = std::make_shared<Node>("face_knob");

private:
    ResizableOBBNode& box_;
};

ResizableOBBNode::ResizableOBBNode(std::shared_ptr<OrientedBoundingBox> obb, OVSCNView& sceneView, NodePtr meshNode)
    : Node("resizable_obb"), obb_(std::move(obb)), sceneView_(sceneView), meshNode_(std::move(meshNode)), edges_(obb_) {
    for (int face = 0; face < 6; ++face) {
        handles_[size_t(face)] = std::make_shared<Handle>(*this, face);
        handles_[size_t(face)]->touchDelegate = delegate();
        addChild(handles_[size_t(face)]);
    }
    edges_.build(sceneView);
    edges_.setVisualState(OBBVisuals::OBBVisualState::editing);
    addChild(edges_.linesNode);

    rotateTorus_ = std::make_shared<SCNTouchableDelegateNode>("rotate_torus");
    rotateTorus_->allowedInteractions = SCNTouchableDelegateNode::Interactions::dragOnly;
    rotateTorus_->touchDelegate = delegate();
    auto part = [&](const char* name, const Color& color) {
        auto node = std::make_shared<Node>(name);
        // The grip with alpha 0 must not write depth, or it would hide what lies behind it.
        node->changeMaterial([&](Material& m) { m.color = color, m.writesDepth = color.alpha == 1; });
        rotateTorus_->addChild(node);
        return node;
    };
    ring_ = part("ring", systemYellow);
    ringGrip_ = part("ring_grip", systemYellow.withAlpha(0));   // not seen, but felt
    for (int i = 0; i < 4; ++i) {
        ringKnobs_.push_back(part("ring_knob", systemYellow));
        ringKnobs_.back()->setGeometry(sphereGeometry(1));
    }
    addChild(rotateTorus_);

    grid_ = std::make_shared<GridPlane>();
    addChild(grid_);
    cameraObserver_ = sceneView.observeCamera([this](const Node&, const OVSCNView&) { updateScaleForCamera(); });
    // This already runs updateGeometry, so handles, edges, ring, ring knobs and grid must all
    // exist by now.
    setCutoffShader();
    updateGeometry();
}

ResizableOBBNode::~ResizableOBBNode() = default;

// Gives 0 to 5, or -1 when no face is selected.
int ResizableOBBNode::selectedFace() const {
    const auto handle = selected_.lock();
    return handle ? handle->face : -1;
}

// The earlier handle is cleared first, even if it is the same one. With `selected` false, no face
// is selected afterwards.
void ResizableOBBNode::setSelectedHandle(const std::shared_ptr<Handle>& handle, bool selected) {
    deselectHandle();
    handle->select(selected);
    if (selected) selected_ = handle;
}

void ResizableOBBNode::deselectHandle() {
    if (auto handle = selected_.lock()) handle->select(false);
    selected_.reset();
}

void ResizableOBBNode::setCutoffShader() {
    meshNode_->changeMaterial([](Material& m) { m.shader = Shader::BoxCrop; });
    updateGeometry();
}

void ResizableOBBNode::removeCutoffShader() {
    meshNode_->changeMaterial([](Material& m) { m.shader = Shader::Surface; });
}

// Must run after each change to the box's points, else the picture and the cutoff lag behind them.
void ResizableOBBNode::updateGeometry() {
    const Vector3f center = obb_->center();
    for (auto& handle : handles_) {
        const Matrix4f frame = obb_->faceTransform(handle->face);
        const Eigen::Vector2d size = obb_->faceSize(handle->face);
        Matrix4f plate = frame;
        // Only the plate is stretched. The knob gets the plain frame to stay round, and its screen
        // size is set again at the end.
        plate.col(0) *= float(size.x()), plate.col(1) *= float(size.y());
        handle->plate->setTransform(plate);
        handle->knob->setTransform(frame);
    }
    edges_.update();

    // The cube from -0.5 to 0.5 that the shader asks.
    const auto& c = obb_->points;
    Matrix4f worldFromCube = Matrix4f::Identity();
    // The columns are the box's edges from corner 0, with the centre as origin: along a 2 m edge,
    // a point 1 m from the centre becomes 0.5. The three edges must span a volume, as the inverse
    // exists only then.
    worldFromCube.col(0).head<3>() = c[1] - c[0], worldFromCube.col(1).head<3>() = c[4] - c[0], worldFromCube.col(2).head<3>() = c[3] - c[0];
    worldFromCube.col(3).head<3>() = center;
    const Matrix4f cubeFromWorld = worldFromCube.cast<double>().inverse().cast<float>();
    meshNode_->changeMaterial([&](Material& m) { m.parameterMatrix = cubeFromWorld, m.direction = cutoffInside; });

    const float bottom = std::min(c[0].y(), c[4].y());
    // Half the base's diagonal plus 8 percent, so that the ring clears the corners: a base of 3 by
    // 4 m has a diagonal of 5 and gets 2.7 m.
    const float radius = std::hypot((c[2] - c[0]).x(), (c[2] - c[0]).z()) / 2 * 1.08f;
    // A turn about y takes the x axis towards -z, hence the minus: an edge pointing along -z gives
    // 90 degrees.
    const Eigen::Quaternionf turned(Eigen::AngleAxisf(std::atan2(-(c[1] - c[0]).z(), (c[1] - c[0]).x()), Vector3f::UnitY()));
    rotateTorus_->setTransform(Matrix4f::Identity());
    rotateTorus_->setPosition(above(center, bottom));
    rotateTorus_->setRotation(turned);
    // The lower limit matters because updateScaleForCamera divides by this scale.
    rotateTorus_->setScale(std::max(radius, 1e-4f));

    // Cells of a round size, a few below the box.
    grid_->setTransform(Matrix4f::Identity());
    grid_->setPosition(above(center, bottom));
    grid_->setRotation(turned);
    // Rounds down to a power of ten: a radius of 2.7 gives 1, and 0.5 gives 0.1.
    grid_->setScale(std::pow(10.f, std::floor(std::log10(std::max(radius, 1e-4f)))));
    updateScaleForCamera();
}

/// Handles and ring keep their size on the screen.
void ResizableOBBNode::updateScaleForCamera() {
    if (!sceneView_.pointOfView || !sceneView_.pointOfView->camera()) return;
    const Camera& camera = *sceneView_.pointOfView->camera();
    const Matrix4f pose = sceneView_.pointOfView->worldTransform();
    const float half = camera.orthographic ? camera.orthographicScale : std::tan(camera.fieldOfView * float(M_PI) / 360);
    auto metresPerPoint = [&](const Vector3f& at) {
        // Depth along the camera's axis, at least the near distance, so that a point behind the
        // camera gets no negative size. With a 60 degree field, 2 m away in a view 800 points
        // high, a point is about 0.0029 m and a knob's radius 0.043 m.
        const float away = camera.orthographic ? 1 : std::max((pose.col(3).head<3>() - at).dot(pose.col(2).head<3>()), camera.near);
        return away * half * 2 / sceneView_.size().y();
    };
    for (auto& handle : handles_) handle->knob->setScale(handleSize * metresPerPoint(handle->knob->worldPosition()));
    // Divided by the radius because the ring's parts are scaled along with their parent.
    const float radius = rotateTorus_->scale(), point = metresPerPoint(rotateTorus_->worldPosition()) / radius;
    // Scaling can't change the tube's thickness alone, so the torus is built anew, but not before
    // it is off by more than a tenth from the last one built.
    if (std::abs(point / pipe_ - 1) > 0.1f) {
        pipe_ = point;
        ring_->setGeometry(torusGeometry(1, ringWidth * point));
        // The limit of half the ring's radius keeps its middle open when the box is small on the
        // screen.
        ringGrip_->setGeometry(torusGeometry(1, std::min(fingerWidth * point, 0.5f)));
    }
    for (size_t i = 0; i < 4; ++i) {
        const float angle = float(i) * float(M_PI) / 2;
        ringKnobs_[i]->setPosition({std::cos(angle), 0, std::sin(angle)});
        ringKnobs_[i]->setScale(0.6f * handleSize * point);
    }
}

void ResizableOBBNode::nodeTapped(const Gesture&, SCNTouchableDelegateNode& node) {
    for (auto& handle : handles_) {
        if (handle.get() != &node) continue;
        // The new state is worked out before the call, which resets the flag first. The delegate
        // below then reads the result.
        setSelectedHandle(handle, !handle->isSelected);
        if (faceSelectDelegate) faceSelectDelegate->selectFace(handle->face, handle->isSelected);
        return;
    }
}

void ResizableOBBNode::nodePanned(const Gesture& pan, SCNTouchableDelegateNode& node) {
    if (auto* handle = dynamic_cast<Handle*>(&node)) dragFace(pan, handle->face);
    else turn(pan);
    updateGeometry();
    if (boxDragged) boxDragged();
}

/// The knob stays where the finger's ray passes nearest to the line that the face moves along.
void ResizableOBBNode::dragFace(const Gesture& pan, int face) {
    // Each step starts again from the points at the drag's beginning and applies the whole way, so
    // rounding doesn't add up. NAN means that no starting place is known yet.
    if (pan.phase == Gesture::Began) dragPoints_ = obb_->points, dragStart_ = NAN;
    OrientedBoundingBox box(dragPoints_);
    const Vector3f origin = box.faceTransform(face).col(3).head<3>(), normal = box.faceNormal(face);
    auto along = [&](const Vector2f& point) {
        const Ray ray = sceneView_.ray(point);
        const Vector3f sight = ray.direction.normalized(), between = ray.origin - origin;
        const float together = sight.dot(normal), apart = 1 - together * together;
        // Below 0.01 the ray is within about 6 degrees of the face's line, where a tiny movement
        // of the finger would mean a huge one of the face.
        if (apart < 0.01f) return NAN;   // seen from its tip
        return (between.dot(normal) - between.dot(sight) * together) / apart;
    };
    // At the beginning `at` is where the finger started and `by` its movement since; later `at` is
    // where it is now. If the start gave NAN, a later event supplies it.
    if (std::isnan(dragStart_)) dragStart_ = along(pan.phase == Gesture::Began ? pan.at : Vector2f(pan.at - pan.by));
    // A finger that started at 0.10 along the line and is now at 0.35 puts the face 0.25 m from
    // its first place.
    const float way = along(pan.at + (pan.phase == Gesture::Began ? pan.by : Vector2f(0, 0))) - dragStart_;
    if (!std::isfinite(way)) return;
    box.moveFace(face, way);
    obb_->points = box.points;
    if (obb_->changed) obb_->changed();
}

/// The ring follows the finger around the box; seen from the side, a turn of the hand to the right.
void ResizableOBBNode::turn(const Gesture& pan) {
    if (pan.phase == Gesture::Began) dragPoints_ = obb_->points;
    const Vector3f center = rotateTorus_->worldPosition();
    auto angle = [&](const Vector2f& point) {
        const Ray ray = sceneView_.ray(point);
        const auto hit = intersectRayWithHorizontalPlane(ray, center.y());
        // A ray that is nearly level meets the plane far away or not at all, so it gives no usable
        // angle.
        if (!hit || std::abs(ray.direction.normalized().y()) < 0.1f) return NAN;
        return std::atan2(center.z() - hit->z(), hit->x() - center.x());
    };
    const bool began = pan.phase == Gesture::Began;
    const Vector2f now = began ? Vector2f(pan.at + pan.by) : pan.at, before = now - pan.by;
    // Takes the short way across the jump at half a turn: from 3.1 to -3.1 is a turn of 0.08, not
    // -6.2.
    float by = std::remainder(angle(now) - angle(before), 2 * float(M_PI));
    // Without an angle, 50 points to the right turn the box by 0.5 radians.
    if (!std::isfinite(by)) by = 0.01f * pan.by.x();
    // Unlike dragFace, this adds just the latest movement to the current points.
    obb_->rotate(obb_->center(), Vector3f::UnitY(), by);
}
