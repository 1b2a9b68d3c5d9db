#pragma once

#include "platform/scene/Action.h"
#include "platform/scene/Camera.h"
#include "platform/scene/Renderer.h"

#include <Eigen/Geometry>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <vector>

namespace view3d {

class Node;
class Scene;
using NodePtr = std::shared_ptr<Node>;

/// A place in the scene with what is drawn there, and what hangs on it. For the main thread only;
/// geometry and textures may be made on any. Every change has the scene drawn again.
class Node : public std::enable_shared_from_this<Node> {
public:
    explicit Node(std::string name = {}) : name_(std::move(name)) {}
    virtual ~Node();
    Node(const Node&) = delete;
    Node& operator=(const Node&) = delete;

    const std::string& name() const { return name_; }
    void setName(std::string name) { name_ = std::move(name); }

    // Tree. A node has one parent; adding it elsewhere takes it from there.
    void addChild(const NodePtr& child);
    void removeFromParent();
    void removeAllChildren();
    Node* parent() const { return parent_; }
    const std::vector<NodePtr>& children() const { return children_; }
    NodePtr find(const std::string& name) const;   ///< the first descendant of that name
    Scene* scene() const;

    // Place, relative to the parent.
    const Eigen::Matrix4f& transform() const { return transform_; }
    void setTransform(const Eigen::Matrix4f& parentFromNode);
    Eigen::Vector3f position() const { return transform_.col(3).head<3>(); }
    void setPosition(const Eigen::Vector3f& position);
    float scale() const { return transform_.col(0).head<3>().norm(); }
    void setScale(float scale);
    void setRotation(const Eigen::Quaternionf& rotation);   ///< keeps position and scale
    Eigen::Matrix4f worldTransform() const;
    void setWorldTransform(const Eigen::Matrix4f& worldFromNode);
    Eigen::Vector3f worldPosition() const { return worldTransform().col(3).head<3>(); }
    void setWorldPosition(const Eigen::Vector3f& position);
    /// Turns the -z axis to a point of the world. A point at the node's own place changes nothing.
    void lookAt(const Eigen::Vector3f& target, const Eigen::Vector3f& up = {0, 1, 0});
    /// Turns the node around a point of the world.
    void rotateBy(const Eigen::Quaternionf& rotation, const Eigen::Vector3f& aroundTarget);

    // Contents.
    const GeometryPtr& geometry() const { return geometry_; }
    void setGeometry(GeometryPtr geometry) { set(geometry_, std::move(geometry)); }
    const Material& material() const { return material_; }
    void setMaterial(Material material) { material_ = std::move(material), changed(); }
    /// `node->changeMaterial([](Material& m) { m.color = red; });`
    template <class Change> void changeMaterial(Change&& change) { change(material_), changed(); }
    const std::optional<Camera>& camera() const { return camera_; }
    void setCamera(std::optional<Camera> camera) { camera_ = std::move(camera), changed(); }
    template <class Change> void changeCamera(Change&& change) { if (camera_) change(*camera_), changed(); }

    // Look of the node with everything below it.
    bool isHidden() const { return hidden_; }
    void setHidden(bool hidden) { set(hidden_, hidden); }
    float opacity() const { return opacity_; }
    void setOpacity(float opacity);

    // Look of the node alone.
    int renderingOrder() const { return renderingOrder_; }
    void setRenderingOrder(int order) { set(renderingOrder_, order); }   ///< higher ones are drawn later
    void setRenderingOrderRecursively(int order);
    /// Draws the node and everything below it over the rest.
    void setAlwaysOnTop(bool onTop);
    int categoryBitMask() const { return category_; }
    /// Nodes with bit 2 get an outline in views with `setupOutlineTechnique`.
    void setCategoryBitMask(int mask) { set(category_, mask); }
    void setCategoryBitMaskRecursively(int mask, const std::vector<std::string>& excludedNames = {});

    /// The box of the geometry and of everything below, in the node's own axes or in the world's.
    Box bounds() const;
    Box worldBounds() const;

    void run(Action action, std::function<void()> completion = {}) { run({}, std::move(action), std::move(completion)); }
    /// Under a key, by which it is found and ended. It takes the place of what ran under that key; the completion of an
    /// action that was ended isn't called.
    void run(const std::string& key, Action action, std::function<void()> completion = {});
    bool hasAction(const std::string& key) const;
    void removeAction(const std::string& key);
    void removeAllActions() { actions_.clear(); }
    bool hasActions() const { return !actions_.empty(); }

protected:
    void changed();

private:
    friend class Scene;
    struct Running {
        Action::Run run;
        std::function<void()> completion;
        std::optional<double> began;   ///< the scene's time at its first step
        size_t number;
        std::string key;
    };
    template <class T> void set(T& member, T value) {
        if (member == value) return;
        member = std::move(value);
        changed();
    }
    void addBounds(Box& box, const Eigen::Matrix4f& targetFromNode) const;
    bool advance(double time);

    std::string name_;
    Node* parent_ = nullptr;
    Scene* scene_ = nullptr;   ///< of a root
    std::vector<NodePtr> children_;
    Eigen::Matrix4f transform_ = Eigen::Matrix4f::Identity();
    GeometryPtr geometry_;
    Material material_;
    std::optional<Camera> camera_;
    bool hidden_ = false;
    float opacity_ = 1;
    int renderingOrder_ = 0, category_ = 1;
    std::vector<Running> actions_;
    size_t actionsMade_ = 0;
};

/// The tree that a view shows, and its clock.
class Scene {
public:
    Scene();
    ~Scene();
    const NodePtr root;

    /// Called after every change, possibly many times before the next picture: ask for one, don't draw here.
    std::function<void()> onChange;

    /// Moves all actions to `seconds` on any clock that doesn't run backwards. True while some still run;
    /// a window then calls this before each picture.
    bool advance(double seconds);
    bool animating() const;

private:
    double time_ = 0;
};

/// Changes inside `changes` to place, scale and opacity happen smoothly over `seconds`:
/// `animate(0.75, [&] { camera->setPosition(p); camera->lookAt(c); });`
/// Until the first picture the nodes keep their old values. `completion` runs at the end.
void animate(double seconds, const std::function<void()>& changes, std::function<void()> completion = {});
void animate(double seconds, Action::Pace pace, const std::function<void()>& changes, std::function<void()> completion = {});

/// The mean; nothing for an empty list.
std::optional<Eigen::Vector3f> centroid(const std::vector<Eigen::Vector3f>& points);

}
