#pragma once

#include "core/mrf/Costs.h"
#include "core/mrf/Tree.h"

namespace mrfkit {

/// One node of a forest whose children are solved.
struct DPNodeContext {
    Id node, parent;                    ///< the same for a root
    const Graph& graph;
    const Tree& tree;
    const LabelSet& labels;
    const CostBundle& costs;
    const float* const* value_tables;   ///< of the children: their subtree's least cost per label of this node
    const int32_t* current_solution;    ///< labels outside the forest, or null to ignore those neighbours
    float* own_values;                  ///< to fill: the least cost per label of the parent, …
    int32_t* own_argmin;                ///< … and which of the node's labels has it
};

/// Buffers that one thread keeps from node to node.
struct DPScratch {
    std::vector<float> own_costs, merged_values, boundaries;
    std::vector<int32_t> merged_labels, index_map, parabolas;
};

/// Finds a node's cheapest label for every label of its parent.
class DPNodeSolver {
public:
    virtual ~DPNodeSolver() = default;
    virtual void optimize_node(const DPNodeContext& context, DPScratch& scratch) const = 0;
};

/// The fastest solver for the types of the node's costs. Throws std::invalid_argument for a node without unary costs.
const DPNodeSolver& make_node_solver(const DPNodeContext& context);

void solve_node(const DPNodeContext& context, DPScratch& scratch);

}
