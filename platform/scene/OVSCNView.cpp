#include "platform/scene/OVSCNView.h"

#include "core/base/Log.h"
#include "platform/scene/DefaultCameraController.h"

#include <algorithm>

using Eigen::Matrix4f;
using Eigen::Vector2f;
using Eigen::Vector3f;
using Eigen::Vector4f;
using namespace view3d;

bool SCNTouchableDelegateNode::shouldHandle(const Hit&, TouchInteraction interaction, const Vector2f&) {
    switch (allowedInteractions) {
        case Interactions::all: return true;
        case Interactions::taps: return interaction != TouchInteraction::drag;
        case Interactions::tapOnly: return interaction == TouchInteraction::tap;
        case Interactions::doubleTapOnly: return interaction == TouchInteraction::doubleTap;
        case Interactions::dragOnly: return interaction == TouchInteraction::drag;
    }
    return false;
}

void SCNTouchableDelegateNode::handlePan(const Gesture& pan) {
    if (auto delegate = touchDelegate.lock()) delegate->nodePanned(pan, *this);
}

void SCNTouchableDelegateNode::handleTap(const Gesture& tap) {
    if (auto delegate = touchDelegate.lock()) delegate->nodeTapped(tap, *this);
}

OVSCNView::OVSCNView() : scene(std::make_unique<Scene>()), pointOfView(std::make_shared<Node>("camera")) {
    pointOfView->setCamera(Camera{});
    scene->root->addChild(pointOfView);
}

OVSCNView::~OVSCNView() { setCameraController(nullptr); }

void OVSCNView::setSize(const Vector2f& size) {
    const Vector2f before = std::exchange(size_, size.cwiseMax(1));
    // The shorter side keeps what it shows, so that a turned window cuts nothing off.
    const float farther = std::min(1.f, before.x() / before.y()) / std::min(1.f, size_.x() / size_.y());
    if (cameraController_ && pointOfView && pointOfView->camera() && farther != 1) {
        const Vector3f focus = cameraController_->focalPoint();
        if (pointOfView->camera()->orthographic) pointOfView->changeCamera([&](Camera& camera) { camera.orthographicScale *= farther; });
        pointOfView->setWorldPosition(focus + farther * (pointOfView->worldPosition() - focus));
    }
    if (scene->onChange) scene->onChange();
    cameraPositionDidChange();
}

bool OVSCNView::advance(double seconds) {
    const bool more = scene->advance(seconds);
    reachAll();
    if (clipFromWorld() != announced_) cameraPositionDidChange();
    return more;
}

Matrix4f OVSCNView::clipFromWorld() const {
    if (!pointOfView || !pointOfView->camera()) return Matrix4f::Identity();
    return lens().clipFromView(size_.x() / size_.y()) * pointOfView->worldTransform().inverse();
}

/// A room in millimetres is as large as a town, a ring smaller than the usual near plane.
void OVSCNView::reachAll() {
    const Box box = scene->root->worldBounds();
    if (box.empty() || !pointOfView) return;
    nearest_ = std::max(0.01f * box.radius(), 1e-6f);
    farthest_ = 2 * ((pointOfView->worldPosition() - box.center()).norm() + box.radius());
}

Camera OVSCNView::lens() const {
    Camera camera = *pointOfView->camera();
    camera.near = std::min(camera.near, nearest_), camera.far = std::max(camera.far, farthest_);
    // Such a picture doesn't depend on the distance: what the camera has passed isn't cut open.
    if (camera.orthographic && farthest_ > 0) camera.near = -farthest_;
    return camera;
}

namespace {

/// Visits the visible nodes with their place in the world and their opacity.
template <class Visit>
void visitVisible(const NodePtr& node, const Matrix4f& worldFromParent, float opacity, Visit&& visit) {
    if (node->isHidden()) return;
    const Matrix4f world = worldFromParent * node->transform();
    opacity *= node->opacity();
    visit(node, world, opacity);
    for (const NodePtr& child : node->children()) visitVisible(child, world, opacity, visit);
}

}

Frame OVSCNView::frame(int width, int height, bool resting) const {
    Frame frame;
    frame.width = width, frame.height = height, frame.resting = resting;
    frame.top = backgroundTop, frame.bottom = backgroundBottom;
    frame.ambientLight = ambientLight, frame.headLight = headLight;
    if (!pointOfView || !pointOfView->camera()) return frame;
    const Camera camera = lens();
    frame.viewFromWorld = pointOfView->worldTransform().inverse();
    frame.clipFromView = camera.clipFromView(float(std::max(width, 1)) / float(std::max(height, 1)));
    frame.occlusion = camera.occlusion, frame.occlusionRadius = camera.occlusionRadius;
    visitVisible(scene->root, Matrix4f::Identity(), 1, [&](const NodePtr& node, const Matrix4f& world, float opacity) {
        if (!node->geometry()) return;
        frame.items.push_back({node->geometry(), node->material(), world, opacity, node->renderingOrder(),
                               outlines_ && (node->categoryBitMask() & 2)});
    });
    return frame;
}

Vector3f OVSCNView::projectPoint(const Vector3f& world) const {
    const Vector4f clip = clipFromWorld() * world.homogeneous();
    const Vector3f p = clip.head<3>() / clip.w();
    return {(p.x() + 1) / 2 * size_.x(), (1 - p.y()) / 2 * size_.y(), 1 - p.z()};
}

Vector3f OVSCNView::unprojectPoint(const Vector3f& viewPoint) const {
    const Vector4f clip(viewPoint.x() / size_.x() * 2 - 1, 1 - viewPoint.y() / size_.y() * 2, 1 - viewPoint.z(), 1);
    const Eigen::Vector4d world = clipFromWorld().cast<double>().inverse() * clip.cast<double>();
    return (world.head<3>() / world.w()).cast<float>();
}

Ray OVSCNView::ray(const Vector2f& point) const {
    if (!pointOfView || !pointOfView->camera()) return {{0, 0, 0}, {0, 0, -1}};
    const Matrix4f clip = pointOfView->camera()->clipFromView(size_.x() / size_.y()), world = pointOfView->worldTransform();
    const float x = (point.x() / size_.x() * 2 - 1 + clip(0, 2)) / clip(0, 0), y = (1 - point.y() / size_.y() * 2 + clip(1, 2)) / clip(1, 1);
    const Eigen::Matrix3f turn = world.topLeftCorner<3, 3>();
    const Vector3f eye = world.col(3).head<3>();
    if (pointOfView->camera()->orthographic) {   // begins where the picture does
        const Vector3f direction = (turn * Vector3f(0, 0, -1)).normalized();
        return {eye + turn * Vector3f(x, y, 0) - direction * farthest_, direction};
    }
    return {eye, (turn * Vector3f(x, y, -1)).normalized()};
}

std::vector<Hit> OVSCNView::hitTest(const Vector2f& point) const {
    std::vector<Hit> hits;
    if (!pointOfView || !pointOfView->camera()) return hits;
    const Ray world = ray(point);
    // A finger reaches 6 points around a point of a cloud.
    const Matrix4f clip = pointOfView->camera()->clipFromView(size_.x() / size_.y());
    const float reach = 6 * 2 / size_.y() / clip(1, 1);
    const bool orthographic = pointOfView->camera()->orthographic;
    visitVisible(scene->root, Matrix4f::Identity(), 1, [&](const NodePtr& node, const Matrix4f& worldFromNode, float opacity) {
        if (!node->geometry() || opacity <= 0) return;
        const Matrix4f nodeFromWorld = worldFromNode.inverse();
        if (!nodeFromWorld.allFinite()) return;
        const Eigen::Matrix3f turn = nodeFromWorld.topLeftCorner<3, 3>();
        const Ray own{(nodeFromWorld * world.origin.homogeneous()).head<3>(), turn * world.direction};
        const auto hit = node->geometry()->hit(own, node->material().doubleSided, INFINITY, orthographic ? 0 : reach, orthographic ? reach * own.direction.norm() : 0);
        if (!hit) return;
        Hit found;
        found.node = node;
        found.localPoint = hit->point;
        found.worldPoint = (worldFromNode * hit->point.homogeneous()).head<3>();
        found.worldNormal = turn.transpose() * hit->normal;
        if (!found.worldNormal.isZero()) found.worldNormal.normalize();
        found.element = hit->element;
        found.distance = hit->distance - (orthographic ? farthest_ : 0);   // the same along both rays
        hits.push_back(std::move(found));
    });
    std::stable_sort(hits.begin(), hits.end(), [](const Hit& a, const Hit& b) { return a.distance < b.distance; });
    return hits;
}

std::vector<NodePtr> OVSCNView::hitTestBoxes(const Vector2f& point) const {
    std::vector<std::pair<float, NodePtr>> hits;
    const Ray world = ray(point);
    visitVisible(scene->root, Matrix4f::Identity(), 1, [&](const NodePtr& node, const Matrix4f& worldFromNode, float opacity) {
        if (!node->geometry() || node->geometry()->bounds().empty() || opacity <= 0) return;
        const Matrix4f nodeFromWorld = worldFromNode.inverse();
        if (!nodeFromWorld.allFinite()) return;
        const Vector3f origin = (nodeFromWorld * world.origin.homogeneous()).head<3>(), direction = nodeFromWorld.topLeftCorner<3, 3>() * world.direction;
        const Box& box = node->geometry()->bounds();
        float enters = 0, leaves = INFINITY;
        for (int axis = 0; axis < 3; ++axis) {
            if (direction[axis] == 0) {   // along this side: either always between the faces or never
                if (origin[axis] < box.low[axis] || origin[axis] > box.high[axis]) return;
                continue;
            }
            const float a = (box.low[axis] - origin[axis]) / direction[axis], b = (box.high[axis] - origin[axis]) / direction[axis];
            enters = std::max(enters, std::min(a, b)), leaves = std::min(leaves, std::max(a, b));
        }
        if (enters <= leaves) hits.emplace_back(enters, node);
    });
    std::stable_sort(hits.begin(), hits.end(), [](const auto& a, const auto& b) { return a.first < b.first; });
    std::vector<NodePtr> nodes;
    for (auto& [distance, node] : hits) nodes.push_back(std::move(node));
    return nodes;
}

Touchable* OVSCNView::nearestTouchable(Node* node) {
    for (; node; node = node->parent())
        if (auto* touchable = dynamic_cast<Touchable*>(node)) return touchable;
    return nullptr;
}

std::optional<std::pair<Touchable*, Hit>> OVSCNView::hitTestTouchable(TouchInteraction interaction, const Vector2f& point) const {
    for (Hit& hit : hitTest(point)) {
        Touchable* touchable = nearestTouchable(hit.node.get());
        if (touchable && touchable->userInteractionEnabled() && touchable->shouldHandle(hit, interaction, point))
            return std::pair{touchable, std::move(hit)};
    }
    return {};
}

void OVSCNView::touchBegan() {
    if (cameraController_ && pointOfView) pointOfView->removeAllActions();
}

void OVSCNView::handle(const Gesture& gesture) {
    if (cameraController_) cameraController_->handle(gesture);
}

void OVSCNView::setCameraController(std::shared_ptr<DefaultCameraController> controller) {
    if (controller == cameraController_) return;
    if (cameraController_) cameraController_->view = nullptr;
    cameraController_ = std::move(controller);
    if (cameraController_) cameraController_->view = this;
}

std::shared_ptr<void> OVSCNView::observeCamera(CameraObserver observer) {
    auto kept = std::make_shared<CameraObserver>(std::move(observer));
    observers_.push_back(kept);
    return kept;
}

void OVSCNView::cameraPositionDidChange() {
    if (!pointOfView) return;
    announced_ = clipFromWorld();
    std::erase_if(observers_, [](auto& observer) { return observer.expired(); });
    for (auto& observer : std::vector(observers_))
        if (auto call = observer.lock()) (*call)(*pointOfView, *this);
}

/// The part of the model that lies in the middle of the photographs, without the outermost tenth or what lies far off:
/// a table, not the walls behind it. All of it when they saw nothing of it.
static Box aimedAt(const Node& model, const std::vector<Matrix4f>& cameraPoses) {
    std::vector<Vector3f> points;
    const Matrix4f world = model.worldTransform(), modelFromWorld = world.inverse();
    for (size_t i = 0; model.geometry() && i < cameraPoses.size(); i += 1 + cameraPoses.size() / 300)
        for (const float x : {-0.16f, -0.08f, 0.f, 0.08f, 0.16f})
            for (const float y : {-0.16f, -0.08f, 0.f, 0.08f, 0.16f}) {
                const Matrix4f pose = modelFromWorld * cameraPoses[i];
                const Ray ray{pose.col(3).head<3>(), pose.topLeftCorner<3, 3>() * Vector3f(x, y, -1)};
                if (const auto hit = model.geometry()->hit(ray)) points.push_back((world * hit->point.homogeneous()).head<3>());
            }
    if (points.empty()) return model.worldBounds();
    Vector3f middle;
    for (int axis = 0; axis < 3; ++axis) {
        const auto half = points.begin() + ptrdiff_t(points.size() / 2);
        std::nth_element(points.begin(), half, points.end(), [axis](const Vector3f& a, const Vector3f& b) { return a[axis] < b[axis]; });
        middle[axis] = (*half)[axis];
    }
    auto away = [&](const Vector3f& point) { return (point - middle).norm(); };
    std::sort(points.begin(), points.end(), [&](const Vector3f& a, const Vector3f& b) { return away(a) < away(b); });
    const float farOff = 3 * away(points[points.size() / 2]);
    Box box;
    for (size_t i = 0; i < (points.size() * 9 + 9) / 10 && away(points[i]) <= farOff; ++i) box.add(points[i]);
    const Box all = model.worldBounds();
    return 2 * box.radius() > all.radius() ? all : box;   // a room is what they saw of it and the rest
}

void setBestCameraPose(OVSCNView& view, const Node& model, const std::vector<Matrix4f>& cameraPoses) {
    if (!view.pointOfView || !view.pointOfView->camera()) return;
    const Box box = aimedAt(model, cameraPoses);
    const float aspect = view.size().x() / view.size().y();
    const Camera& camera = *view.pointOfView->camera();
    Matrix4f pose = cameraPoses.empty() ? showAll(box, {-0.5f, -0.45f, -1}, camera, aspect) : bestCameraPose(cameraPoses, box.center(), box.radius());
    const Vector3f eye = pose.col(3).head<3>(), back = pose.col(2).head<3>();
    float farther = 0;
    if (aspect < 1 && !cameraPoses.empty()) farther = std::max((eye - box.center()).dot(back), 0.f) * (1 / aspect - 1);
    // No near corner of a room slips under the bar along the lower border.
    const float bar = 100, free = std::tan(camera.fieldOfView * float(M_PI) / 360) * std::max(1 - 2 * bar / view.size().y(), 0.5f);
    for (int i = 0; i < 8 && !box.empty(); ++i) {
        const Vector3f in = pose.topLeftCorner<3, 3>().transpose() * (box.corner(i) - eye);
        if (in.y() < 0) farther = std::max(farther, in.z() - in.y() / free);
    }
    pose.col(3).head<3>() += back * farther;
    view.pointOfView->setWorldTransform(pose);
    if (view.cameraController()) view.cameraController()->setFocalPoint(box.center());
    view.cameraPositionDidChange();
}
