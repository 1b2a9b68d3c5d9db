#pragma once

#include "core/base/Job.h"

#include <cstdint>
#include <utility>
#include <vector>

namespace mrfkit {

/// Every node takes one of its candidate labels. That costs what the candidate costs,
/// and 1 for each edge whose ends differ.
struct Problem {
    std::vector<uint64_t> first{0};   ///< node n's candidates are [first[n], first[n + 1]) in the lists below
    std::vector<int32_t> labels;      ///< ascending for each node, none below 0
    std::vector<float> costs;
    std::vector<std::pair<uint32_t, uint32_t>> edges;

    size_t nodes() const { return first.size() - 1; }
};

struct Labelling {
    std::vector<int32_t> labels;  ///< per node
    double cost = 0;
    int forests = 0;              ///< how many were solved at full size
};

struct SolverOptions {
    int mostForests = 60;
    bool multilevel = true;
};

/// A cheap labelling, not always the cheapest: the problem is solved exactly on one random forest after the
/// other until that hardly helps. The result is the same on any number of cores.
/// Throws std::domain_error for a node without candidates.
Labelling solve(const Problem& problem, const Job& job = {}, const SolverOptions& options = {});

/// What a labelling costs.
double cost(const Problem& problem, const std::vector<int32_t>& labels);

}
