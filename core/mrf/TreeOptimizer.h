#pragma once

#include "core/mrf/Costs.h"
#include "core/mrf/Tree.h"

namespace mrfkit {

/// Improves a labelling (each node's label index) on the nodes of one forest.
/// The pointers must outlive the optimiser. It keeps its memory from forest to forest.
class TreeOptimizer {
public:
    virtual ~TreeOptimizer() = default;
    void set_graph(const Graph* graph) { graph_ = graph; }
    void set_tree(const Tree* tree) { tree_ = tree; }
    void set_label_set(const LabelSet* labels) { labels_ = labels; }
    void set_costs(const CostBundle* costs) { costs_ = costs; }
    /// The labels of all nodes until now. Without it, edges that are not the forest's are ignored.
    void set_current_solution(const std::vector<int32_t>& solution) { current_solution_ = solution, use_dependencies_ = true; }

    /// Overwrites the labels of the forest's nodes and returns the `objective`.
    /// Throws std::domain_error before any change when something hasn't been set.
    virtual double optimize(std::vector<int32_t>& solution) = 0;

    /// The cost of a labelling over the whole graph; the same to the last bit on any number of cores.
    double objective(const std::vector<int32_t>& solution) const;

protected:
    const Graph* graph_ = nullptr;
    const Tree* tree_ = nullptr;
    const LabelSet* labels_ = nullptr;
    const CostBundle* costs_ = nullptr;
    std::vector<int32_t> current_solution_;
    bool use_dependencies_ = false;
};

/// Finds the best labels of the forest's nodes exactly, from the leaves to the roots and back.
class CombinatorialDynamicProgramming final : public TreeOptimizer {
public:
    CombinatorialDynamicProgramming() = default;
    CombinatorialDynamicProgramming(const CombinatorialDynamicProgramming&) = delete;
    ~CombinatorialDynamicProgramming() override;
    double optimize(std::vector<int32_t>& solution) override;

private:
    void discover_leaves();
    void allocate_memory();
    void bottom_up_opt();
    void top_down_opt(std::vector<int32_t>& solution);

    std::vector<Id> leaves, roots;
    std::unique_ptr<int32_t[]> argmin_buffer;
    uint64_t argmin_room = 0;
    std::vector<uint64_t> argmin_offsets;
    std::vector<float*> value_tables;  // each lives until the parent is solved
};

}
