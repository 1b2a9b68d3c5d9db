#include "app/refine/RunInScene.h"

#include "platform/queues/MainQueue.h"
#include "platform/scene/Shapes.h"

#include <map>

using namespace view3d;

struct RunInScene::Shown {
    std::weak_ptr<Node> root;
    std::map<int, NodePtr> nodes;

    void clear() {
        for (const auto& [index, node] : nodes) node->removeFromParent();
        nodes.clear();
    }
};

namespace {
constexpr double betweenFrames = 0.033;   // seconds from one cloud's appearance to the next

GeometryPtr pointsOf(const mvicp::ShownFrame& frame) {
    GeometryData data;
    data.primitive = Primitive::Points;
    for (const Eigen::Vector3f& point : frame.points) data.positions.insert(data.positions.end(), point.data(), point.data() + 3);
    if (frame.normals.size() == frame.points.size())
        for (const Eigen::Vector3f& normal : frame.normals) data.normals.push_back(packNormal(normal));
    if (frame.colours.size() == frame.points.size())
        for (const Eigen::Vector3f& colour : frame.colours) data.colors.push_back(packColor(colour.x(), colour.y(), colour.z()));
    return std::make_shared<Geometry>(std::move(data));
}

/// A ball where the camera stands, and a stick that points where it looks.
void addCamera(Node& node) {
    static const GeometryPtr ball = sphereGeometry(0.004f), stick = coneGeometry(0.001f, 0.001f, 0.025f);
    auto sphere = std::make_shared<Node>();
    sphere->setGeometry(ball);
    sphere->changeMaterial([](Material& material) { material.color = systemBlue; });
    auto cylinder = std::make_shared<Node>();
    cylinder->setGeometry(stick);
    cylinder->changeMaterial([](Material& material) { material.color = systemOrange, material.lit = false; });
    cylinder->setPosition({0, 0, 0.0125f});
    cylinder->setRotation(Eigen::Quaternionf(Eigen::AngleAxisf(float(M_PI) / 2, Eigen::Vector3f::UnitX())));
    node.addChild(sphere);
    node.addChild(cylinder);
}
}

RunInScene::RunInScene(const Scene& scene) : shown_(std::make_shared<Shown>()) { shown_->root = scene.root; }

RunInScene::~RunInScene() { clear(); }

void RunInScene::show(std::vector<mvicp::ShownFrame> frames) {
    std::vector<GeometryPtr> clouds;
    for (const auto& frame : frames) clouds.push_back(pointsOf(frame));
    MainQueue::shared().post([shown = shown_, frames = std::move(frames), clouds = std::move(clouds)] {
        const NodePtr root = shown->root.lock();
        if (!root) return;
        for (size_t i = 0; i < frames.size(); ++i) {
            auto node = std::make_shared<Node>("frame");
            node->setGeometry(clouds[i]);
            node->changeMaterial([](Material& material) { material.lit = false; });
            node->setTransform(frames[i].worldFromCamera);
            if (frames[i].showsCamera) addCamera(*node);
            node->setHidden(true);
            MainQueue::shared().after(betweenFrames * double(i), std::weak_ptr(node), [node = node.get()] { node->setHidden(false); });
            NodePtr& place = shown->nodes[frames[i].index];
            if (place) place->removeFromParent();
            root->addChild(place = node);
        }
    });
}

void RunInScene::move(int index, const Eigen::Matrix4f& worldFromCamera) {
    MainQueue::shared().post([shown = shown_, index, worldFromCamera] {
        if (const auto found = shown->nodes.find(index); found != shown->nodes.end()) found->second->setTransform(worldFromCamera);
    });
}

void RunInScene::clear() {
    MainQueue::shared().post([shown = shown_] { shown->clear(); });
}
