#include "platform/scene/Scene.h"

#include <Eigen/Geometry>
#include <algorithm>
#include <utility>

namespace view3d {

using Eigen::Matrix4f;
using Eigen::Vector3f;

static float paced(float f, Action::Pace pace) {
    switch (pace) {
        case Action::Even: return f;
        case Action::EaseIn: return f * f;
        case Action::EaseOut: return f * (2 - f);
        case Action::Eased: return f * f * (3 - 2 * f);
    }
    return f;
}

/// `begin` sees the node when the action starts and returns what each step does.
Action Action::animateFrom(double seconds, Pace pace, std::function<std::function<void(Node&, float)>(Node&)> begin) {
    return Action([=] {
        return [=, step = std::function<void(Node&, float)>()](Node& node, double now) mutable -> std::optional<double> {
            if (!step) step = begin(node);
            const float f = seconds > 0 ? float(std::clamp(now / seconds, 0., 1.)) : 1.f;
            step(node, paced(f, pace));
            if (now < seconds) return {};
            return now - seconds;
        };
    });
}

Action Action::wait(double seconds) {
    return animateFrom(seconds, Even, [](Node&) { return [](Node&, float) {}; });
}

Action Action::call(std::function<void(Node&)> work) {
    return Action([work] {
        return [work](Node& node, double now) -> std::optional<double> { return work(node), now; };
    });
}

Action Action::animate(double seconds, std::function<void(Node&, float)> step, Pace pace) {
    return animateFrom(seconds, pace, [step](Node&) { return step; });
}

Action Action::moveTo(const Vector3f& position, double seconds, Pace pace) {
    return animateFrom(seconds, pace, [=](Node& node) {
        return [=, from = node.position()](Node& n, float f) { n.setPosition(f < 1 ? Vector3f(from + (position - from) * f) : position); };
    });
}

Action Action::scaleTo(float scale, double seconds, Pace pace) {
    return animateFrom(seconds, pace, [=](Node& node) {
        return [=, from = node.scale()](Node& n, float f) { n.setScale(from + (scale - from) * f); };
    });
}

Action Action::fadeTo(float opacity, double seconds, Pace pace) {
    return animateFrom(seconds, pace, [=](Node& node) {
        return [=, from = node.opacity()](Node& n, float f) { n.setOpacity(f < 1 ? from + (opacity - from) * f : opacity); };
    });
}

Action Action::transformTo(const Matrix4f& transform, double seconds, Pace pace) {
    struct Parts {
        Eigen::Quaternionf turn;
        Vector3f scale;
    };
    auto parts = [](const Matrix4f& m) {
        Eigen::Matrix3f axes = m.topLeftCorner<3, 3>();
        const Vector3f scale = axes.colwise().norm().cwiseMax(1e-9f);
        for (int i = 0; i < 3; ++i) axes.col(i) /= scale[i];
        return Parts{Eigen::Quaternionf(axes), scale};
    };
    return animateFrom(seconds, pace, [=](Node& node) {
        return [=, from = node.transform()](Node& n, float f) {
            if (f >= 1) return n.setTransform(transform);
            const Parts a = parts(from), b = parts(transform);
            Matrix4f now = Matrix4f::Identity();
            now.topLeftCorner<3, 3>() = a.turn.slerp(f, b.turn).toRotationMatrix() * Vector3f(a.scale + (b.scale - a.scale) * f).asDiagonal();
            now.col(3) = from.col(3) + (transform.col(3) - from.col(3)) * f;
            n.setTransform(now);
        };
    });
}

Action Action::remove() {
    return call([](Node& node) { node.removeFromParent(); });
}

Action Action::sequence(std::vector<Action> actions) {
    return Action([=] {
        return [=, next = size_t(0), began = 0., run = Run()](Node& node, double now) mutable -> std::optional<double> {
            while (next < actions.size()) {
                if (!run) run = actions[next].start();
                const auto over = run(node, now - began);
                if (!over) return {};
                began = now - *over, run = nullptr, ++next;
            }
            return now - began;
        };
    });
}

Action Action::group(std::vector<Action> actions) {
    return Action([=] {
        std::vector<Run> runs;
        for (const Action& action : actions) runs.push_back(action.start());
        return [runs, last = -1.](Node& node, double now) mutable -> std::optional<double> {
            bool all = true;
            for (Run& run : runs) {
                if (!run) continue;
                if (const auto over = run(node, now)) last = std::max(last, now - *over), run = nullptr;
                else all = false;
            }
            if (!all) return {};
            return last < 0 ? now : now - last;
        };
    });
}

Action Action::repeat(int times, const Action& action) {
    return sequence(std::vector<Action>(size_t(std::max(times, 0)), action));
}

Action Action::forever(const Action& action) {
    return Action([=] {
        return [=, began = 0., run = Run()](Node& node, double now) mutable -> std::optional<double> {
            for (;;) {
                if (!run) run = action.start();
                const auto over = run(node, now - began);
                if (!over) return {};
                run = nullptr;
                const double ended = now - *over;
                if (std::exchange(began, ended) >= ended) return {};   // it takes no time: once for each picture
            }
        };
    });
}

}
