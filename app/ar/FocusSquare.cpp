/*
 * Draws and animates the square that marks a spot on a surface. setState() drives it: without a
 * raycast result the square hangs open at a fixed place before its parent's origin; with one it is
 * laid at the mean of recent hits, scaled by distance and turned to the viewer or the surface. A
 * hit on a plane anchor asks it to close, another hit asks it to open. The root node carries
 * place, turn, distance scale and fading, while positioningNode_ carries bounce and pulse, so
 * those animations don't overwrite each other.
 */
#include "app/ar/FocusSquare.h"

#include "platform/scene/Shapes.h"

#include <algorithm>
#include <cmath>
#include <numeric>
#include <utility>

using namespace view3d;
using Eigen::Quaternionf;
using Eigen::Vector2f;
using Eigen::Vector3f;

namespace {
constexpr Color primaryColor{1, 0.8f, 0}, fillColor{1, 0.9254902f, 0.4117647f};
constexpr float fullLength = 0.5f, openLength = 0.2f, thickness = 0.018f;   // of the bars, in the square's size
constexpr float size = 0.17f, closedSize = size * 0.97f;                    // metres, seen from 0.7 m
constexpr double animationDuration = 0.7;
constexpr int remembered = 10, turningEvery = 30;                           // updates
// 67.5 degrees in radians, compared with the camera's pitch.
constexpr float steep = 3 * float(M_PI) / 8;
const Quaternionf quarterTurn(Eigen::AngleAxisf(float(M_PI) / 2, Vector3f::UnitX()));

Material plain(const Color& color) {
    Material material;
    material.color = color;
    material.lit = false, material.doubleSided = true;
    return material;
}

// One 1 by 1 plane shared by the bars: setLength() stretches it through the node's transform, so
// the geometry itself must keep its size.
const GeometryPtr& unitPlane() {
    static const GeometryPtr plane = planeGeometry(1, 1);
    return plane;
}

// Goes down the whole subtree, because order and material belong to single nodes. On top, the
// nodes ignore depth, so nearer things don't cover them.
void setDrawnOnTop(Node& node, bool onTop) {
    node.setRenderingOrder(onTop ? 2 : 0);
    node.changeMaterial([&](Material& material) { material.readsDepth = !onTop; });
    for (const NodePtr& child : node.children()) setDrawnOnTop(*child, onTop);
}

/// The size on the way from open to closed: it bounces.
float bounce(float fraction) {
    // Five sizes bound four equal steps. A fraction of 0.125 gives place 0.5, so step 0 with f =
    // 0.5 and out = 0.75: 0.17 + 0.75 * 0.0255, about 0.189.
    constexpr std::array<float, 5> sizes{size, size * 1.15f, size * 1.15f, closedSize * 0.97f, closedSize};
    const float place = std::clamp(fraction, 0.f, 1.f) * 4;
    // At fraction 1 the place is 4; the cap keeps step + 1 within the array and lets f reach 1,
    // which yields closedSize exactly.
    const int step = std::min(int(place), 3);
    const float f = place - float(step), out = 1 - (1 - f) * (1 - f);
    return std::lerp(sizes[size_t(step)], sizes[size_t(step) + 1], step == 3 ? f * f * (3 - 2 * f) : out);
}

/// Pale half-way, else the primary colour.
Color flashing(float fraction) {
    // A parabola with its low point in the middle: 0.3 at fraction 0.5 gives {1, 0.94, 0.7}; 1 at
    // either end gives {1, 0.8, 0}, which is primaryColor, so the flash leaves no tint behind.
    const float saturation = 2.8f * (fraction - 0.5f) * (fraction - 0.5f) + 0.3f;
    return {1, 1 - 0.2f * saturation, 1 - saturation};
}
}

// --- the bars ---

FocusSquare::Segment::Segment(const std::string& name, Corner corner, Alignment alignment, const Vector2f& position)
    : Node(name), corner(corner), alignment(alignment), closed_(position) {
    setGeometry(unitPlane());
    setMaterial(plain(primaryColor));
    setLength(fullLength);
}

void FocusSquare::Segment::setLength(float length) {
    length_ = length;
    // Moves the middle by half of what the bar lacks, which holds the outer end still. For s1 at
    // length 0.2 that is 0.15: the middle goes from -0.241 to -0.391, and the left end stays at
    // -0.491.
    const float outwards = (fullLength - length) / 2;
    const bool across = alignment == Alignment::horizontal;
    const bool left = corner == Corner::topLeft || corner == Corner::bottomLeft, top = corner == Corner::topLeft || corner == Corner::topRight;
    Eigen::Matrix4f place = Eigen::Matrix4f::Identity();
    place(0, 0) = across ? length : thickness, place(1, 1) = across ? thickness : length;
    place(0, 3) = closed_.x() + (across ? left ? -outwards : outwards : 0);
    place(1, 3) = closed_.y() + (across ? 0 : top ? -outwards : outwards);
    setTransform(place);
}

// --- the square ---

std::shared_ptr<FocusSquare> FocusSquare::make() {
    // Built in a second step, so that children and actions are added only once a shared_ptr owns
    // the node.
    std::shared_ptr<FocusSquare> square(new FocusSquare);
    square->build();
    return square;
}

void FocusSquare::build() {
    // Must come before showFacingCamera(): fadeIn() does nothing when the opacity is 1 already.
    setOpacity(0);
    positioningNode_ = std::make_shared<Node>("positioning");
    // The bars are laid out in x and y; the quarter turn lays them flat, with y as the normal, as
    // a surface's transform expects.
    positioningNode_->setRotation(quarterTurn);
    positioningNode_->setScale(closedSize);
    const auto add = [&](const char* name, Corner corner, Alignment alignment, float x, float y) {
        segments_.push_back(std::make_shared<Segment>(name, corner, alignment, Vector2f(x, y)));
        positioningNode_->addChild(segments_.back());
    };
    add("s1", Corner::topLeft, Alignment::horizontal, -0.241f, -0.491f);
    add("s2", Corner::topRight, Alignment::horizontal, 0.241f, -0.491f);
    add("s3", Corner::topLeft, Alignment::vertical, -0.5f, -0.25f);
    add("s4", Corner::topRight, Alignment::vertical, 0.5f, -0.25f);
    add("s5", Corner::bottomLeft, Alignment::vertical, -0.5f, 0.25f);
    add("s6", Corner::bottomRight, Alignment::vertical, 0.5f, 0.25f);
    add("s7", Corner::bottomLeft, Alignment::horizontal, -0.241f, 0.491f);
    add("s8", Corner::bottomRight, Alignment::horizontal, 0.241f, 0.491f);
    fillPlane_ = std::make_shared<Node>("fillPlane");
    fillPlane_->setGeometry(planeGeometry(0.973f, 0.973f));
    fillPlane_->setMaterial(plain(fillColor));
    fillPlane_->setOpacity(0);
    positioningNode_->addChild(fillPlane_);
    setDrawnOnTop(*positioningNode_, true);
    addChild(positioningNode_);
    showFacingCamera();
}

void FocusSquare::setState(const State& state) {
    // An equal state adds no position and doesn't count towards the next turn.
    if (state == state_) return;
    state_ = state;
    if (state.isInitializing()) return showFacingCamera();
    const auto& anchor = state.raycastResult->anchor;
    // insert() reports true just for an id not seen before, so a plane flashes at most once in the
    // square's life.
    if (anchor && anchor->plane) animateClose(anchorsOfVisitedPlanes_.insert(anchor->id).second);
    else animateOpen();
    addPosition(*state.raycastResult, state.camera.get());
}

void FocusSquare::fadeOut() { fade("hide", "unhide", 0, false); }
void FocusSquare::fadeIn() { fade("unhide", "hide", 1, true); }

void FocusSquare::fade(const char* key, const char* other, float opacity, bool onTop) {
    // A fade already under way keeps its course. The opposite one is removed before the opacity is
    // compared, or it would go on changing it.
    if (hasAction(key)) return;
    removeAction(other);
    if (this->opacity() == opacity) return;
    setDrawnOnTop(*positioningNode_, onTop);
    run(key, Action::fadeTo(opacity, 0.5));
}

void FocusSquare::showFacingCamera() {
    removeAction("turn");
    // Otherwise cleared when the heading turn ends. As that turn has just been removed, the flag
    // is cleared here, lest it block later turns.
    isChangingOrientation_ = false;
    setTransform(Eigen::Matrix4f::Identity());
    // Together with the quarter turn of positioningNode_ this makes a half turn, which stands the
    // square upright.
    setRotation(quarterTurn);
    setPosition({0, 0, -0.8f});
    fadeIn();
    animateOpen();
}

// --- where it lies ---

void FocusSquare::addPosition(const ar::RaycastResult& result, const ar::Frame* camera) {
    recentFocusSquarePositions_.push_back(result.worldTransform.col(3).head<3>());
    refreshPlacement(result, camera);
}

void FocusSquare::refreshPlacement(const ar::RaycastResult& result, const ar::Frame* camera) {
    auto& recent = recentFocusSquarePositions_;
    // Keeps the last ten hits, whose mean steadies the square. addPosition() has just added one,
    // so the division below is never by zero.
    if (recent.size() > remembered) recent.erase(recent.begin(), recent.end() - remembered);
    setPosition(std::accumulate(recent.begin(), recent.end(), Vector3f(0, 0, 0)) / float(recent.size()));
    if (!camera) return setScale(1);

    // It seems smaller with the distance, yet less than a real thing does.
    const Eigen::Matrix4f& pose = camera->worldFromCamera;
    // Needs the position set above. The two formulas meet at 0.7 m, where both give 1; at 0.35 m
    // the scale is 0.5, at 2 m it is 1.325.
    const float distance = (worldPosition() - pose.col(3).head<3>()).norm();
    setScale(distance < 0.7f ? distance / 0.7f : 0.25f * distance + 0.825f);

    // Over a floor it turns with the viewer; seen from the side it follows the surface, now and then.
    if (std::abs(std::asin(std::clamp(pose(1, 2), -1.f, 1.f))) > steep) {
        // Updates come while the half-second turn still runs; starting it anew each time would
        // keep it from ending.
        if (isChangingOrientation_) return;
        isChangingOrientation_ = true;
        // Looking straight down with the camera's x along the world's x gives atan2(1, 0), a
        // quarter turn, which for a square looks much like none. Turning the camera by some angle
        // adds that angle.
        const Quaternionf heading(Eigen::AngleAxisf(std::atan2(pose(0, 0), pose(0, 1)), Vector3f::UnitY()));
        return turn(heading, isPointingDownwards_ ? 0 : 0.5, [this] { isChangingOrientation_ = false, isPointingDownwards_ = true; });
    }
    // isPointingDownwards_ starts as true, so the first view from the side aligns at once. After
    // that the counter, reset to 0 and raised to 1 below, reaches 30 again on the thirtieth such
    // update.
    if (counterToNextOrientationUpdate_ == turningEvery || isPointingDownwards_) {
        counterToNextOrientationUpdate_ = 0;
        isPointingDownwards_ = false;
        isChangingOrientation_ = false;
        turn(Quaternionf(Eigen::Matrix3f(result.worldTransform.topLeftCorner<3, 3>())), 0.5, {});
    }
    ++counterToNextOrientationUpdate_;
}

void FocusSquare::turn(const Quaternionf& target, double seconds, std::function<void()> done) {
    removeAction("turn");
    // Without a duration `done` is called right here, so it must not be empty then.
    if (seconds <= 0) {
        setRotation(target);
        return done();
    }
    // A quaternion can only be taken from a pure rotation, so the distance scale is divided out
    // first.
    const Quaternionf from(Eigen::Matrix3f(transform().topLeftCorner<3, 3>() / scale()));
    run("turn", Action::animate(seconds, [=](Node& node, float fraction) { node.setRotation(from.slerp(fraction, target)); }, Action::Eased), std::move(done));
}

// --- open and closed ---

void FocusSquare::animateOpen() {
    // A request during an animation is dropped, not queued; a later change of state asks again.
    if (isOpen_ || isAnimating_) return;
    isOpen_ = isAnimating_ = true;
    // isAnimating_ falls after about 0.525 s of closing, but the bounce lasts 0.7 s. Left running,
    // it would fight over the scale set below.
    positioningNode_->removeAction("bounce");
    const float from = segments_[0]->length(), fromSize = positioningNode_->scale(), fromOpacity = positioningNode_->opacity();
    positioningNode_->run(Action::animate(animationDuration / 4, [=, this](Node& node, float fraction) {
        for (const auto& segment : segments_) segment->setLength(std::lerp(from, openLength, fraction));
        node.setScale(std::lerp(fromSize, size, fraction));
        node.setOpacity(std::lerp(fromOpacity, 1.f, fraction));
    }, Action::EaseOut), [this] {
        isAnimating_ = false;
        positioningNode_->run("pulse", Action::forever(Action::sequence({Action::fadeTo(0.4f, 0.5, Action::Eased), Action::fadeTo(1, 0.5, Action::Eased)})));
    });
}

void FocusSquare::animateClose(bool flash) {
    if (!isOpen_ || isAnimating_) return;
    isOpen_ = false, isAnimating_ = true;
    positioningNode_->removeAction("pulse");
    // The pulse may have stopped anywhere between 0.4 and 1.
    positioningNode_->setOpacity(1);
    // The bars wait 0.35 s, then grow for 0.175 s, just while the bounce shrinks the square from
    // its largest size. The flash fills the last 0.175 s.
    positioningNode_->run(Action::wait(animationDuration / 2), [this] { closeSegments(); });
    positioningNode_->run("bounce", Action::animate(animationDuration, [](Node& node, float fraction) { node.setScale(bounce(fraction)); }));
    if (!flash) return;
    const double wait = animationDuration * 0.75, blink = animationDuration * 0.125;
    fillPlane_->run(Action::sequence({Action::wait(wait), Action::fadeTo(0.25f, blink), Action::fadeTo(0, blink)}));
    for (const auto& segment : segments_)
        segment->run(Action::sequence({Action::wait(wait), Action::animate(blink * 2, [](Node& node, float fraction) {
            node.changeMaterial([&](Material& material) { material.color = flashing(fraction); });
        })}));
}

void FocusSquare::closeSegments() {
    const float from = segments_[0]->length();
    positioningNode_->run(Action::animate(animationDuration / 4, [=, this](Node&, float fraction) {
        for (const auto& segment : segments_) segment->setLength(std::lerp(from, fullLength, fraction));
    }, Action::EaseOut), [this] { isAnimating_ = false; });
}
