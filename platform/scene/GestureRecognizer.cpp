/*
 * Touch and mouse input both end up in change(), which hands an unchanged set of contacts to
 * move() and otherwise closes the running gesture and measures afresh. Once the slack is exceeded,
 * move() sends steps relative to the previous event. Two deadlines, one for a hold and one for a
 * waiting tap, are settled by advance().
 */
#include "platform/scene/GestureRecognizer.h"

#include <algorithm>
#include <cmath>
#include <utility>

namespace view3d {

using Eigen::Vector2f;

void GestureRecognizer::touch(std::vector<Finger> fingers, double seconds) {
    // Sorted, so that neither the comparison in change() nor the direction from first to second
    // finger depends on the order of delivery.
    std::sort(fingers.begin(), fingers.end(), [](const Finger& a, const Finger& b) { return a.number < b.number; });
    const int count = int(fingers.size());
    change(std::move(fingers), count, seconds);
}

void GestureRecognizer::mouse(int fingers, const Vector2f& at, double seconds) {
    // One contact stands for all buttons, so its spread stays 0 and a dragged mouse only pans,
    // whatever the count.
    change(fingers ? std::vector<Finger>{{-1, at}} : std::vector<Finger>{}, fingers, seconds);
}

void GestureRecognizer::wheel(const Vector2f& at, float scale) {
    send_({.kind = Gesture::Pinch, .phase = Gesture::Changed, .fingers = 2, .at = at, .scale = scale, .wheel = true});
}

void GestureRecognizer::cancel() {
    end(Gesture::Cancelled, {0, 0});
    state_ = Idle, count_ = most_ = 0;
    fingers_.clear();
    holdDue_.reset();
}

void GestureRecognizer::change(std::vector<Finger> fingers, int count, double seconds) {
    const bool same = count == count_ && std::equal(fingers.begin(), fingers.end(), fingers_.begin(), fingers_.end(),
                                                    [](const Finger& a, const Finger& b) { return a.number == b.number; });
    if (same) return move(std::move(fingers), seconds);

    // With the defaults, a tap at 1.0 s waits until 1.4; a finger landing at 1.3 extends that to
    // 1.8.
    if (state_ == Idle && tap_) tapDue_ = std::max(tapDue_, seconds + holdSeconds);   // this may be its second tap
    const bool lifted = fingers.empty();
    // tap() and end() read the old contacts' count_, most_, last_ and path_, so they must run
    // before these are overwritten below.
    if (lifted && state_ == Resting) tap(seconds);
    // Only a whole hand that lifts lets the view fling, or a press count.
    else end(lifted || state_ == Dragging ? Gesture::Ended : Gesture::Cancelled, lifted ? velocity(seconds) : Vector2f(0, 0));
    state_ = lifted ? Idle : state_ == Idle || state_ == Resting ? Resting : Remaining;
    fingers_ = std::move(fingers);
    count_ = count;
    most_ = lifted ? 0 : std::max(most_, count);
    // The middle jumps when a finger leaves, say from 150 to 100, and must not count as a pan.
    start_ = last_ = grip(fingers_);
    path_.clear();
    // Testing most_ keeps a finger left over from a two-finger rest from becoming a press.
    holdDue_ = state_ == Resting && most_ == 1 ? std::optional(seconds + holdSeconds) : std::nullopt;
}

void GestureRecognizer::move(std::vector<Finger> fingers, double seconds) {
    if (state_ == Idle) return;
    const Grip now = grip(fingers);
    if (state_ != Dragging) {
        // The last test catches a turn that leaves the spread alone: fingers 200 apart, turned by
        // 3 degrees, change `across` by about 10.5.
        if ((now.middle - start_.middle).norm() < slack && std::abs(now.spread() - start_.spread()) < slack / 2 &&
            (now.across - start_.across).norm() < slack) return;
        finishTap();
        end(Gesture::Cancelled, {0, 0});
        holdDue_.reset();
    }
    const auto phase = std::exchange(state_, Dragging) == Dragging ? Gesture::Changed : Gesture::Began;
    // Within the slack last_ stayed at the start, so nothing is lost: going from 100 over 106 to
    // 112, the pan begins at 100 and moves by 12.
    const Grip before = std::exchange(last_, now);
    fingers_ = std::move(fingers);
    std::erase_if(path_, [&](const Place& place) { return place.time < seconds - 0.1; });
    path_.push_back({now.middle, seconds});

    Gesture pan = gesture(Gesture::Pan, phase);
    if (phase == Gesture::Began) pan.at = start_.middle;
    pan.by = now.middle - before.middle;
    send_(pan);
    // A spread of 0 has no direction and would divide by zero.
    if (before.spread() > 0 && now.spread() > 0) {
        Gesture pinch = gesture(Gesture::Pinch, phase), twist = gesture(Gesture::Twist, phase);
        pinch.scale = now.spread() / before.spread();
        send_(pinch);
        const Vector2f &a = before.across, &b = now.across;
        // From (1, 0) to (0, 1) gives a positive quarter turn, clockwise on screen.
        twist.angle = std::atan2(a.x() * b.y() - a.y() * b.x(), a.dot(b));   // y runs down
        send_(twist);
    }
}

/// Tells the end of a press or drag; of anything else there is nothing to tell.
void GestureRecognizer::end(Gesture::Phase phase, const Vector2f& velocity) {
    if (state_ == Pressing) return send_(gesture(Gesture::Press, phase));
    if (state_ != Dragging) return;
    Gesture pan = gesture(Gesture::Pan, phase);
    pan.velocity = velocity;
    send_(pan);
    if (last_.spread() > 0) send_(gesture(Gesture::Pinch, phase)), send_(gesture(Gesture::Twist, phase));
}

void GestureRecognizer::tap(double seconds) {
    Gesture tap = gesture(Gesture::Tap, Gesture::Began);
    tap.fingers = most_;
    // Only a tap with as many fingers, in time and within 30 points continues the row; it is sent
    // as Ended at once.
    if (tap_ && tap_->fingers == tap.fingers && seconds < tapDue_ && (tap.at - tap_->at).norm() < 30) {
        tap.taps = tap_->taps + 1;
        tap.phase = Gesture::Ended;
    } else {
        finishTap();
    }
    tap_ = tap;
    tapDue_ = seconds + doubleTapSeconds;
    send_(tap);
}

/// No other tap follows the last one.
void GestureRecognizer::finishTap() {
    if (!tap_) return;
    Gesture tap = *std::exchange(tap_, std::nullopt);
    // A repeated tap already went out as Ended, so only a first one is told again.
    if (std::exchange(tap.phase, Gesture::Ended) == Gesture::Began) send_(tap);
}

std::optional<double> GestureRecognizer::due() const {
    if (holdDue_) return tap_ ? std::min(*holdDue_, tapDue_) : holdDue_;
    return tap_ ? std::optional(tapDue_) : std::nullopt;
}

void GestureRecognizer::advance(double seconds) {
    if (tap_ && seconds >= tapDue_) finishTap();
    if (holdDue_ && seconds >= *holdDue_) {
        // The tap may still wait here if doubleTapSeconds exceeds holdSeconds; it has to end
        // before the press begins.
        finishTap();
        holdDue_.reset();
        state_ = Pressing;
        send_(gesture(Gesture::Press, Gesture::Began));
    }
}

Vector2f GestureRecognizer::velocity(double seconds) const {
    // A finger that stopped for longer than a tenth of a second has no recent places and doesn't
    // fling. Each step counts as at least 8 ms: three places at one instant, 16 points apart in
    // all, give 1000 points per second.
    const auto recent = std::find_if(path_.begin(), path_.end(), [&](const Place& place) { return place.time >= seconds - 0.1; });
    if (recent == path_.end() || path_.end() - recent < 2) return {0, 0};
    // Events may come in a bunch, as if the finger had needed no time.
    return (path_.back().at - recent->at) / float(std::max(path_.back().time - recent->time, 0.008 * double(path_.end() - recent - 1)));
}

GestureRecognizer::Grip GestureRecognizer::grip(const std::vector<Finger>& fingers) {
    Grip grip{{0, 0}, fingers.size() == 2 ? Vector2f(fingers[1].at - fingers[0].at) : Vector2f(0, 0)};
    for (const Finger& finger : fingers) grip.middle += finger.at / float(fingers.size());
    return grip;
}

Gesture GestureRecognizer::gesture(Gesture::Kind kind, Gesture::Phase phase) const {
    Gesture gesture;
    gesture.kind = kind, gesture.phase = phase, gesture.fingers = count_, gesture.at = last_.middle;
    return gesture;
}

}
