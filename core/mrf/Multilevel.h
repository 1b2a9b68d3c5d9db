#pragma once

#include "core/mrf/Costs.h"

#include <deque>
#include <memory>

namespace mrfkit {

/// One size of the problem.
struct LevelSet {
    Graph* graph = nullptr;
    const LabelSet* label_set = nullptr;
    const CostBundle* costs = nullptr;
    std::vector<Id> node_map;  ///< for each node of the next finer level the node it became part of
};

/// Decides which nodes become one.
class MultilevelCriterion {
public:
    virtual ~MultilevelCriterion() = default;
    /// Gives every node of `fine` its group's representative, which is one of the group and represents itself.
    /// All of a group must carry the same label in `labelling`.
    virtual void group_nodes(std::vector<Id>& representatives, const LevelSet& fine, const std::vector<int32_t>& labelling) const = 0;
};

/// Joins neighbours that carry the same label. A group's lowest node represents it.
class GroupSameLabel final : public MultilevelCriterion {
public:
    void group_nodes(std::vector<Id>& representatives, const LevelSet& fine, const std::vector<int32_t>& labelling) const override;
};

/// The same problem at ever smaller sizes: groups of nodes become single ones, which can then change
/// their label together. Level 0 is the caller's own problem.
class Multilevel {
public:
    Multilevel(Graph& graph, const LabelSet& labels, const CostBundle& costs, const MultilevelCriterion& criterion);

    /// Adds a level that joins nodes by their labels in `labelling` (label indices of the newest level)
    /// and returns the same labelling of the new level. Throws std::domain_error when a group shares no label.
    std::vector<int32_t> coarsen(const std::vector<int32_t>& labelling);

    const LevelSet& current_level_set() const { return levels.back().set; }
    size_t current_level() const { return levels.size() - 1; }

    /// Carries a labelling of the newest level down to level 0.
    void reproject_solution(const std::vector<int32_t>& coarse, std::vector<int32_t>& fine) const;

    /// Drops all levels above 0.
    void return_to_level_0() { levels.resize(1); }

private:
    // A level with what it owns; level 0 owns nothing.
    struct Level {
        LevelSet set;
        std::unique_ptr<Graph> graph;
        std::unique_ptr<LabelSet> labels;
        std::unique_ptr<CostBundle> costs;
        std::vector<UnaryTable> unaries;
        std::vector<std::unique_ptr<PairwiseCosts>> pairwise;
    };
    // The nodes and edges of the finer level behind each new one, list after list in ascending order.
    struct Groups {
        std::vector<uint64_t> first_member, first_edge;  // one more than there are nodes or edges
        std::vector<Id> members, fine_edges;
        std::span<const Id> of(Id node) const { return {&members[first_member[node]], &members[first_member[node]] + (first_member[node + 1] - first_member[node])}; }
        std::span<const Id> edges(Id edge) const { return {&fine_edges[first_edge[edge]], &fine_edges[first_edge[edge]] + (first_edge[edge + 1] - first_edge[edge])}; }
    };

    static void compute_contiguous_ids(Level& coarse, Groups& groups);
    static void compute_level_graph_from_node_groups(const LevelSet& fine, Level& coarse, Groups& groups);
    static void compute_level_label_set(const LevelSet& fine, Level& coarse, const Groups& groups);
    static void compute_level_unaries(const LevelSet& fine, Level& coarse, const Groups& groups);
    static void compute_level_pairwise(const LevelSet& fine, Level& coarse, const Groups& groups);

    const MultilevelCriterion& criterion;
    std::deque<Level> levels;  // a deque: the levels point into each other
};

}
