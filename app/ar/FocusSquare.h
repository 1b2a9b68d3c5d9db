#pragma once

#include "platform/ar/Frame.h"
#include "platform/scene/Scene.h"

#include <array>
#include <set>

/// Shows where a picked object would land: corner brackets in front of the camera until a surface is found, then a square
/// that lies on it. On a known plane it closes to a full outline.
class FocusSquare : public view3d::Node {
public:
    enum class Corner { topLeft, topRight, bottomRight, bottomLeft };
    enum class Alignment { horizontal, vertical };

    /// One bar of the square.
    class Segment : public Node {
    public:
        Segment(const std::string& name, Corner corner, Alignment alignment, const Eigen::Vector2f& position);
        const Corner corner;
        const Alignment alignment;
        float length() const { return length_; }
        /// Grows or shrinks at its inner end: the corner stays where it is.
        void setLength(float length);

    private:
        const Eigen::Vector2f closed_;   ///< its middle at full length
        float length_ = 0;
    };

    /// Without a result there is no surface yet.
    struct State {
        std::shared_ptr<const ar::RaycastResult> raycastResult;
        ar::FramePtr camera;             ///< may be null
        bool isInitializing() const { return !raycastResult; }
        bool operator==(const State&) const = default;
    };

    static std::shared_ptr<FocusSquare> make();

    const State& state() const { return state_; }
    void setState(const State& state);
    bool isOpen() const { return isOpen_; }
    bool isAnimating() const { return isAnimating_; }

    bool isFading() const { return hasAction("hide") || hasAction("unhide"); }
    void fadeOut();
    void fadeIn();

private:
    FocusSquare() : Node("focusSquare") {}
    void build();
    void fade(const char* key, const char* other, float opacity, bool onTop);
    void showFacingCamera();
    void addPosition(const ar::RaycastResult& result, const ar::Frame* camera);
    void refreshPlacement(const ar::RaycastResult& result, const ar::Frame* camera);
    void turn(const Eigen::Quaternionf& target, double seconds, std::function<void()> done);
    void animateOpen();
    void animateClose(bool flash);
    void closeSegments();

    State state_;
    bool isOpen_ = false, isAnimating_ = false;
    bool isChangingOrientation_ = false, isPointingDownwards_ = true;
    std::vector<Eigen::Vector3f> recentFocusSquarePositions_;
    std::set<uint64_t> anchorsOfVisitedPlanes_;
    std::vector<std::shared_ptr<Segment>> segments_;
    view3d::NodePtr positioningNode_, fillPlane_;
    int counterToNextOrientationUpdate_ = 0;
};
