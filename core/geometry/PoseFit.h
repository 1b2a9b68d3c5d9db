#pragma once

#include "core/base/Job.h"
#include "core/base/Pixels.h"
#include "core/geometry/Camera2.h"
#include "core/geometry/ImagePair.h"
#include "core/geometry/PoseReport.h"

#include <optional>

// How well the poses of a scan fit what its frames show. This judges every run that looks for better poses, whatever
// the run solved by.

constexpr const char* noBetterPoses = "No better poses were found. The scan stays as it was.";

/// World from camera, in image axes, for each frame.
using Poses = std::vector<Eigen::Matrix4d>;
Poses posesOf(const std::vector<FrameData>& frames);

/// The sensor that took the frames.
struct FitScale {
    float maxDepth = 3.5f;      ///< metres; depth beyond it doesn't count
    float fineness = 1;         ///< all other distances are so many times those of a depth sensor for rooms
    int minConfidence = 2;
    bool sensorOffset = false;  ///< the saved depth has the sensor's offset

    static FitScale frontCamera(float maxDepth) { return {.maxDepth = maxDepth, .fineness = 0.1f, .minConfidence = 0}; }
};

/// A frame made ready to be laid onto others: small, and smooth enough to tell surfaces and slopes.
class FitView {
public:
    FitView() = default;
    /// Empty when photograph or depth can't be read.
    FitView(const FrameData& frame, const FitScale& scale);

    bool empty() const { return places.empty(); }
    /// Blurs the photograph by so many pixels, from what was read.
    void blur(float sigma);

    struct Place {
        Eigen::Vector3f point{0, 0, 0}, normal{0, 0, 0};   ///< in the camera's axes; no normal where nothing can be laid onto
    };
    int width = 0, height = 0;       ///< of `places`, row by row
    std::vector<Place> places;
    Eigen::Matrix3f lens;            ///< of `places`
    Pixels8 photograph;              ///< grey, some 480 pixels wide
    PixelsF grey;                    ///< the same, blurred
    Eigen::Matrix3f greyLens;
};

std::vector<FitView> fitViews(const std::vector<FrameData>& frames, const FitScale& scale, const Job& job = {});

/// A point of one frame where another has a surface, all in the other camera's axes.
struct SharedPoint {
    Eigen::Vector3f point, surface, normal;
    Eigen::Vector3f own;      ///< the point in its own camera's axes
};
struct SharedPoints : std::vector<SharedPoint> {
    size_t shown = 0;         ///< points that lie in the other one's picture, whatever that has there
    size_t hidden = 0;        ///< those among them that the other one can't see: its surface lies before them, or it measured none
};
struct Sampling { int step, first; };   ///< in pixels

/// The points of `first` that lie within `reach` metres of the surface of `second`, along its normal.
SharedPoints sharedPoints(const FitView& first, const FitView& second, const Eigen::Matrix4f& secondFromFirst, Sampling sampling, float reach);

/// How much brighter the second photograph is at each of the points, from 0 to 255, once both exposures are made alike.
std::vector<float> greyDifferences(const FitView& first, const FitView& second, const SharedPoints& points);

/// How far two photographs lie apart at a point, which moves by `metres` along `direction` until they look the same.
struct GreyShift {
    float metres;
    Eigen::Vector3f point, direction;
};
/// For those of the points where the second photograph has a slope.
std::vector<GreyShift> greyShifts(const FitView& first, const FitView& second, const SharedPoints& points);

/// How badly two frames fit each other in these poses, in metres: the median distance of their surfaces, and of what the
/// photographs show on them. Nothing when they don't meet.
std::optional<double> misfit(const FitView& first, const FitView& second, const Eigen::Matrix4f& secondFromFirst, const FitScale& scale);

constexpr int pairedNeighbours = 5;   ///< frames
/// The pairs to judge by: cameras within 1.2 m that look the same way, neighbours in the list and up to four far ones for each frame.
std::vector<ImagePair> pairsThatMeet(const Poses& poses);
/// The pairs that hold a surface seen again from elsewhere: of `candidates` (see `pairsInView`) that are none of the kind above,
/// for each frame up to four earlier and four later ones whose depth meets its own. Only the views that the candidates name are needed.
std::vector<ImagePair> pairsFromElsewhere(const std::vector<FitView>& views, const std::vector<ImagePair>& candidates, const Poses& poses);
/// The pairs of both lists, each once and in order.
std::vector<ImagePair> joined(std::vector<ImagePair> pairs, const std::vector<ImagePair>& more);

/// The jumps of the sensor that new poses close: steps from one frame to the next that they change far more than they do others.
std::vector<ClosedJump> closedJumps(const Poses& before, const Poses& after);

/// The misfit of each pair.
std::vector<std::optional<double>> misfits(const std::vector<FitView>& views, const std::vector<ImagePair>& pairs, const Poses& poses, const FitScale& scale);

/// New poses against earlier ones, by the misfits of the same pairs.
struct FitChange {
    size_t pairs = 0, better = 0, worse = 0;
    double before = 0, after = 0;   ///< median misfits, metres; pairs that don't meet count as just out of reach

    FitChange(const std::vector<std::optional<double>>& before, const std::vector<std::optional<double>>& after, const FitScale& scale);

    /// Five pairs are better for each one that is worse: medians would pass poses that tear some places. A few suffice, since no
    /// more reach across a jump where the walk doesn't return.
    bool isBetter() const { return (better >= 3 || gainsWidely()) && better >= 5 * worse; }
    bool gainsWidely() const { return better > 0 && 10 * better >= pairs; }
    bool isAsGood() const { return pairs > 0 && 10 * worse < pairs; }
};
