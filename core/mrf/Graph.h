#pragma once

#include <cstdint>
#include <span>
#include <vector>

/// Finds the labelling of a graph with the least cost: each node has a cost per candidate label,
/// each edge a cost for the labels of its two ends. `Solver.h` is the way in.
namespace mrfkit {

using Id = uint64_t;             ///< of a node or an edge
constexpr Id none = ~Id(0);

struct Edge {
    Id a, b;
    float weight;
};

/// An edge as one of its ends sees it.
struct Incident {
    Id edge, node;  ///< `node` is the other end
};

/// Edges first, then `update_components`, then everything else.
class Graph {
public:
    explicit Graph(Id nodes) : component(nodes), colors(nodes), node_count_(nodes) {}

    Id node_count() const { return node_count_; }

    /// Parallel edges and edges from a node to itself are kept. Throws std::runtime_error for an unknown node.
    void add_edge(Id a, Id b, float weight);

    /// Lists each node's edges and numbers the connected components.
    void update_components();

    /// By edge id until `sort_incidence_lists` orders them by neighbour.
    std::span<const Incident> incidence(Id node) const {
        return {incident_.data() + first_[node], incident_.data() + first_[node + 1]};
    }
    void sort_incidence_lists();

    std::vector<Edge> edges;       ///< an edge's id is its place here
    std::vector<Id> component;     ///< per node
    Id component_count = 0;
    std::vector<uint32_t> colors;  ///< neighbours differ, once `colored`
    bool colored = false;

private:
    Id node_count_;
    std::vector<Id> first_;
    std::vector<Incident> incident_;
};

/// Exclusive prefix sum: output[i] is the sum of the inputs before i. Returns the whole sum.
uint64_t PlusScan(const std::vector<uint64_t>& input, std::vector<uint64_t>& output);

}
