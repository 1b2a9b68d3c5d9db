/*
 * Keeps a tree of nodes, each placed relative to its parent, and moves running actions along the
 * scene's clock. A change climbs the parent pointers to the root and calls the scene's `onChange`
 * from there, while a detached tree stays silent. Parents own their children by shared pointers
 * and children point back with plain ones, so linking and unlinking must keep both sides in step.
 * `animate` lets the setters record old values while the changes run, then puts those values back
 * and leaves actions to travel to the new ones.
 */
#include "platform/scene/Scene.h"

#include <algorithm>
#include <map>

namespace view3d {

using Eigen::Matrix4f;
using Eigen::Quaternionf;
using Eigen::Vector3f;

namespace {

/// What `animate` sees change.
struct Before {
    NodePtr node;   ///< kept alive until the animation began
    Matrix4f transform;
    float opacity;
};
// Set only while `changes` of an `animate` call runs; otherwise the setters record nothing.
std::map<Node*, Before>* recording = nullptr;

// Must run before the value is overwritten. `try_emplace` keeps the first state when a node is
// changed twice, as by `setPosition` and then `lookAt`. A node that no shared pointer owns isn't
// recorded, so its change takes effect at once.
void remember(Node& node) {
    if (!recording) return;
    if (NodePtr held = node.weak_from_this().lock()) recording->try_emplace(&node, Before{held, node.transform(), node.opacity()});
}

}

// Others may still hold the children, so their pointers to this node are cleared.
Node::~Node() {
    for (const NodePtr& child : children_) child->parent_ = nullptr;
}

void Node::changed() {
    if (Scene* scene = this->scene(); scene && scene->onChange) scene->onChange();
}

Scene* Node::scene() const {
    const Node* node = this;
    while (node->parent_) node = node->parent_;
    return node->scene_;
}

void Node::addChild(const NodePtr& child) {
    for (Node* node = this; node; node = node->parent_) if (node == child.get()) return;   // would make a ring
    // Leaves the old parent first, so that a node stands in one list only. Adding a child again to
    // the same parent moves it to the end.
    child->removeFromParent();
    child->parent_ = this;
    children_.push_back(child);
    changed();
}

void Node::removeFromParent() {
    if (!parent_) return;
    // The parent's list may hold the last reference; this one keeps the node alive until the
    // function ends. The node must be owned by a shared pointer, or `shared_from_this` throws.
    const NodePtr self = shared_from_this();
    Node* parent = std::exchange(parent_, nullptr);
    std::erase(parent->children_, self);
    // Announced by the former parent, because this node no longer reaches the scene.
    parent->changed();
}

void Node::removeAllChildren() {
    // Goes over a copy, since each removal erases from `children_`.
    for (const NodePtr& child : std::vector(children_)) child->removeFromParent();
}

NodePtr Node::find(const std::string& name) const {
    for (const NodePtr& child : children_) {
        if (child->name_ == name) return child;
        if (NodePtr found = child->find(name)) return found;
    }
    return nullptr;
}

void Node::setTransform(const Matrix4f& parentFromNode) {
    remember(*this);
    set(transform_, parentFromNode);
}

void Node::setOpacity(float opacity) {
    remember(*this);
    set(opacity_, opacity);
}

void Node::setPosition(const Vector3f& position) {
    Matrix4f moved = transform_;
    moved.col(3).head<3>() = position;
    setTransform(moved);
}

// Sets the length of the axes instead of multiplying it: axes of length 2 with a `scale` of 3 are
// multiplied by 1.5. Axes of different lengths become equal.
void Node::setScale(float scale) {
    Matrix4f scaled = transform_;
    for (int i = 0; i < 3; ++i) {
        const float length = scaled.col(i).head<3>().norm();
        scaled.col(i).head<3>() *= std::max(scale, 1e-9f) / std::max(length, 1e-12f);   // 0 would forget the directions
    }
    setTransform(scaled);
}

void Node::setRotation(const Quaternionf& rotation) {
    Matrix4f turned = transform_;
    const Eigen::Matrix3f axes = rotation.normalized().toRotationMatrix();
    // Each axis keeps its own length, so an uneven scale survives the turn.
    for (int i = 0; i < 3; ++i) turned.col(i).head<3>() = axes.col(i) * transform_.col(i).head<3>().norm();
    setTransform(turned);
}

Matrix4f Node::worldTransform() const {
    Matrix4f world = transform_;
    for (const Node* node = parent_; node; node = node->parent_) world = node->transform_ * world;
    return world;
}

void Node::setWorldTransform(const Matrix4f& worldFromNode) {
    // Solves parent's world * local = world for the local transform, so the parent's world
    // transform must be invertible.
    setTransform(parent_ ? Matrix4f(parent_->worldTransform().inverse() * worldFromNode) : worldFromNode);
}

void Node::setWorldPosition(const Vector3f& position) {
    setPosition(parent_ ? Vector3f((parent_->worldTransform().inverse() * position.homogeneous()).head<3>()) : position);
}

void Node::lookAt(const Vector3f& target, const Vector3f& up) {
    const Matrix4f world = worldTransform();
    const Vector3f scale = world.topLeftCorner<3, 3>().colwise().norm();
    Matrix4f turned = world;
    // The scale is divided out so that the free `lookAt` gets unit axes, and is multiplied back
    // afterwards.
    for (int i = 0; i < 3; ++i) turned.col(i) /= std::max(scale[i], 1e-12f);
    turned = view3d::lookAt(world.col(3).head<3>(), target, up, turned);
    for (int i = 0; i < 3; ++i) turned.col(i) *= scale[i];
    setWorldTransform(turned);
}

void Node::rotateBy(const Quaternionf& rotation, const Vector3f& aroundTarget) {
    // Reads from right to left: the target goes to the origin, the turn happens there, and the
    // target goes back to its place.
    const Eigen::Affine3f turn = Eigen::Translation3f(aroundTarget) * rotation.normalized() * Eigen::Translation3f(-aroundTarget);
    setWorldTransform(turn.matrix() * worldTransform());
}

void Node::setRenderingOrderRecursively(int order) {
    setRenderingOrder(order);
    for (const NodePtr& child : children_) child->setRenderingOrderRecursively(order);
}

void Node::setAlwaysOnTop(bool onTop) {
    // Switching it off sets the order to 0, not to what it was before.
    setRenderingOrder(onTop ? 4 : 0);
    changeMaterial([&](Material& m) { m.readsDepth = !onTop; });
    for (const NodePtr& child : children_) child->setAlwaysOnTop(onTop);
}

void Node::setCategoryBitMaskRecursively(int mask, const std::vector<std::string>& excludedNames) {
    // An excluded name spares that node alone; its children are still visited. Nodes without a
    // name can't be excluded.
    if (name_.empty() || std::find(excludedNames.begin(), excludedNames.end(), name_) == excludedNames.end()) setCategoryBitMask(mask);
    for (const NodePtr& child : children_) child->setCategoryBitMaskRecursively(mask, excludedNames);
}

void Node::addBounds(Box& box, const Matrix4f& targetFromNode) const {
    if (geometry_ && !geometry_->bounds().empty()) {
        const Box& own = geometry_->bounds();
        // Adds the turned corners of the geometry's box, not its vertices, so the result may be
        // larger than needed: a unit cube turned by 45° about y becomes 1.41 wide. Hidden nodes
        // count too.
        for (int i = 0; i < 8; ++i) {
            box.add((targetFromNode * own.corner(i).homogeneous()).head<3>());
        }
    }
    for (const NodePtr& child : children_) child->addBounds(box, targetFromNode * child->transform_);
}

Box Node::bounds() const {
    Box box;
    addBounds(box, Matrix4f::Identity());
    return box;
}

Box Node::worldBounds() const {
    Box box;
    addBounds(box, worldTransform());
    return box;
}

void Node::run(const std::string& key, Action action, std::function<void()> completion) {
    // An empty key removes nothing, so actions without a key run side by side.
    removeAction(key);
    actions_.push_back({action.start(), std::move(completion), {}, ++actionsMade_, key});
    changed();   // the next picture moves the clock
}

bool Node::hasAction(const std::string& key) const {
    return std::any_of(actions_.begin(), actions_.end(), [&](const Running& running) { return running.key == key; });
}

void Node::removeAction(const std::string& key) {
    if (!key.empty()) std::erase_if(actions_, [&](const Running& running) { return running.key == key; });
}

// Steps and completions may add or remove actions, which makes iterators invalid. So the loop goes
// by numbers noted beforehand and looks each one up again after the call; actions added meanwhile
// wait for the next step.
bool Node::advance(double time) {
    const NodePtr self = shared_from_this();
    std::vector<size_t> numbers;
    for (const Running& running : actions_) numbers.push_back(running.number);
    for (size_t number : numbers) {
        auto at = [&] { return std::find_if(actions_.begin(), actions_.end(), [&](auto& a) { return a.number == number; }); };
        auto running = at();
        if (running == actions_.end()) continue;
        if (!running->began) running->began = time;
        // Moved out so that an action which removes itself doesn't destroy the function that is
        // running.
        Action::Run run = std::move(running->run);
        const bool ended = run(*this, time - *running->began).has_value();
        running = at();
        if (running == actions_.end()) continue;
        if (!ended) { running->run = std::move(run); continue; }
        const auto completion = std::move(running->completion);
        // Erased before its completion is called, which may therefore start a new action under the
        // same key.
        actions_.erase(running);
        if (completion) completion();
    }
    return !actions_.empty();
}

Scene::Scene() : root(std::make_shared<Node>()) { root->scene_ = this; }
// The root may outlive the scene in other hands and must not point to it any more.
Scene::~Scene() { root->scene_ = nullptr; }

namespace {

template <class Visit>
void visitAll(const NodePtr& node, Visit&& visit) {
    visit(node);
    for (const NodePtr& child : node->children()) visitAll(child, visit);
}

}

bool Scene::animating() const {
    bool any = false;
    visitAll(root, [&](const NodePtr& node) { any |= node->hasActions(); });
    return any;
}

bool Scene::advance(double seconds) {
    // An earlier time than the last one leaves the clock where it is.
    time_ = std::max(time_, seconds);
    // Collected first, because a step may change the tree that `visitAll` walks. The shared
    // pointers keep nodes alive that are removed on the way.
    std::vector<NodePtr> moving;
    visitAll(root, [&](const NodePtr& node) { if (node->hasActions()) moving.push_back(node); });
    for (const NodePtr& node : moving) node->advance(time_);
    return animating();
}

void animate(double seconds, const std::function<void()>& changes, std::function<void()> completion) {
    animate(seconds, Action::Eased, changes, std::move(completion));
}

void animate(double seconds, Action::Pace pace, const std::function<void()>& changes, std::function<void()> completion) {
    std::map<Node*, Before> before;
    // Nested calls each record into their own map; the outer one takes over again afterwards.
    auto* outer = std::exchange(recording, &before);
    changes();
    recording = outer;
    // Counts the nodes still moving, so `completion` runs once, after the last. If one node's
    // action is removed early, the count doesn't reach 0 and `completion` isn't called.
    auto left = std::make_shared<size_t>(before.size());
    auto ended = [left, completion] { if (--*left == 0 && completion) completion(); };
    // With nothing recorded, `completion` runs before `animate` returns.
    if (before.empty() && completion) completion();
    for (auto& [node, old] : before) {
        // The new values are read before the old ones are put back, as the actions start from the
        // old and end at the new.
        const Matrix4f transform = node->transform();
        const float opacity = node->opacity();
        node->setTransform(old.transform);
        node->setOpacity(old.opacity);
        std::vector<Action> actions;
        if (transform != old.transform) actions.push_back(Action::transformTo(transform, seconds, pace));
        if (opacity != old.opacity) actions.push_back(Action::fadeTo(opacity, seconds, pace));
        node->run(Action::group(std::move(actions)), ended);
    }
}

std::optional<Vector3f> centroid(const std::vector<Vector3f>& points) {
    if (points.empty()) return {};
    Vector3f sum = Vector3f::Zero();
    for (const Vector3f& point : points) sum += point;
    return sum / float(points.size());
}

}
