#pragma once

#include <Eigen/Core>
#include <functional>
#include <optional>
#include <vector>

namespace view3d {

class Node;

/// Something that a node does over time: `node->run(Action::sequence({Action::fadeTo(0, 0.35), Action::remove()}))`.
/// Time is the scene's, so a test steps through it with `Scene::advance`. An action ends exactly at its target.
class Action {
public:
    static Action wait(double seconds);
    static Action call(std::function<void(Node&)> work);
    enum Pace { Even, EaseIn, EaseOut, Eased };   ///< slow at the beginning, at the end, at both
    /// Calls `step` with fractions from 0 to 1.
    static Action animate(double seconds, std::function<void(Node&, float fraction)> step, Pace pace = Even);
    static Action moveTo(const Eigen::Vector3f& position, double seconds, Pace pace = Even);
    static Action scaleTo(float scale, double seconds, Pace pace = Even);
    static Action fadeTo(float opacity, double seconds, Pace pace = Even);
    /// Turns the shorter way.
    static Action transformTo(const Eigen::Matrix4f& transform, double seconds, Pace pace = Even);
    static Action remove();   ///< takes the node from its parent
    static Action sequence(std::vector<Action> actions);
    static Action group(std::vector<Action> actions);   ///< all at once
    static Action repeat(int times, const Action& action);
    static Action forever(const Action& action);

    /// Called with the seconds since its start; tells the seconds since its end once it ended.
    using Run = std::function<std::optional<double>(Node&, double seconds)>;
    Run start() const { return make_(); }

private:
    explicit Action(std::function<Run()> make) : make_(std::move(make)) {}
    static Action animateFrom(double seconds, Pace pace, std::function<std::function<void(Node&, float)>(Node&)> begin);
    std::function<Run()> make_;
};

}
