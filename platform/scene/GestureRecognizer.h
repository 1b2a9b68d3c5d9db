#pragma once

#include "platform/scene/Touch.h"

#include <functional>
#include <optional>
#include <vector>

namespace view3d {

/// Turns what fingers and mouse do on a view into gestures. Whoever has the events tells it all contacts after each
/// change, with the time in seconds on any clock; it keeps no clock itself, so a timer must call `advance` at `due`.
///
/// A finger that rests becomes a Press, one that moves a Pan; moving a Press cancels it and pans. Two fingers pan,
/// pinch and twist at once. A finger that comes or goes ends what the others did, without a fling, and they begin anew.
class GestureRecognizer {
public:
    struct Finger {
        int number;           ///< the same from touch to lift
        Eigen::Vector2f at;
    };

    explicit GestureRecognizer(std::function<void(const Gesture&)> send) : send_(std::move(send)) {}

    float slack = 10;         ///< points that a finger may stray before it drags
    double holdSeconds = 0.5, doubleTapSeconds = 0.4;

    /// All fingers that are down now.
    void touch(std::vector<Finger> fingers, double seconds);
    /// The mouse, for as many fingers as its pressed buttons stand for; 0 once all are up.
    void mouse(int fingers, const Eigen::Vector2f& at, double seconds);
    void wheel(const Eigen::Vector2f& at, float scale);
    /// The system took the touch away.
    void cancel();

    /// When `advance` has something to tell, if nothing else happens before.
    std::optional<double> due() const;
    void advance(double seconds);

    bool touched() const { return state_ != Idle; }

private:
    enum State {
        Idle,
        Resting,     ///< nothing decided yet
        Pressing,
        Dragging,
        Remaining,   ///< some fingers of an earlier drag or press: they may drag on, but tap no more
    };
    /// What two-finger gestures measure.
    struct Grip {
        Eigen::Vector2f middle;
        Eigen::Vector2f across;   ///< from the first to the second of two fingers; else 0
        float spread() const { return across.norm(); }
    };
    struct Place {
        Eigen::Vector2f at;
        double time;
    };
    static Grip grip(const std::vector<Finger>& fingers);
    void change(std::vector<Finger> fingers, int count, double seconds);
    void move(std::vector<Finger> fingers, double seconds);
    void end(Gesture::Phase phase, const Eigen::Vector2f& velocity);
    void tap(double seconds);
    void finishTap();
    Eigen::Vector2f velocity(double seconds) const;
    Gesture gesture(Gesture::Kind kind, Gesture::Phase phase) const;

    const std::function<void(const Gesture&)> send_;
    State state_ = Idle;
    std::vector<Finger> fingers_;
    int count_ = 0, most_ = 0;                ///< fingers now, and at most since the first came down
    Grip start_{}, last_{};
    std::vector<Place> path_;                 ///< of the last tenth of a second
    std::optional<double> holdDue_;
    std::optional<Gesture> tap_;              ///< the last one, while another may follow
    double tapDue_ = 0;
};

}
