#pragma once

#include "core/base/Pixels.h"
#include "core/ml/Network.h"

#include <Eigen/Core>

namespace ml {

/// A straight edge in a photograph, in its pixels.
struct DetectedLine {
    Eigen::Vector2f start, end;
    float score = 0;    ///< 0 to 1
    float length = 0;
};

/// Finds straight edges in photographs by a trained network. For one thread at a time, as the network.
class LineDetector {
public:
    static Result<LineDetector> setupModel(const std::filesystem::path& network = modelFile("lines_512"));

    /// The 200 best candidates, however low their score, best first; fewer only in a picture that has no more.
    Result<std::vector<DetectedLine>> detectLinesInImage(const Pixels8& photograph);

private:
    explicit LineDetector(Network network) : network_(std::move(network)) {}
    Network network_;
    Tensor input_;
};

/// Draws the edges that the network finds in a photograph, and writes that as "line_viz.jpg" into `folder`.
/// Returns how many were drawn: those above a score of 0.1 that cross more than 20 of the network's 256 cells.
Result<size_t> testModel(LineDetector& detector, const std::filesystem::path& photograph, const std::filesystem::path& folder);

}  // namespace ml
