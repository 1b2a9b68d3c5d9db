#pragma once

#include <Eigen/Core>
#include <array>
#include <vector>

namespace mvicp {

/// Two points, one of each set, and how far the first would have to go to lie on the second.
struct OffsetVote {
    Eigen::Vector3d source, target;
    double weight;
    Eigen::Vector3d offset() const { return target - source; }
};

/// Counts which pairs of points ask for the same offset. Any number of threads may ask at once.
class OffsetVotes {
public:
    /// At least one vote. Questions go fastest with radii up to `radius` metres.
    OffsetVotes(const std::vector<OffsetVote>& votes, float radius);

    /// The weight of all votes that agree with vote number `vote` to `radius` metres and come from other places: both of
    /// their points lie at least as far from its own.
    float support(size_t vote, float radius) const;
    /// The numbers of all votes that agree with `offset` to `radius` metres, and of some more.
    void near(const Eigen::Vector3d& offset, float radius, std::vector<uint32_t>& found) const;

private:
    template <class Visit>
    void visitRuns(const Eigen::Vector3f& offset, float radius, Visit&& visit) const;

    Eigen::Vector3f corner_;
    Eigen::Array3i cells_;
    float cell_;                                  ///< metres
    std::vector<uint32_t> starts_;                ///< of each cell's votes; cells that follow on each other along x do so here too
    std::vector<uint32_t> votes_, places_;        ///< the number of each sorted vote, and the place of each number
    std::array<std::vector<float>, 10> columns_;  ///< sorted: offset, source and target, three each, and the weight
};

}
