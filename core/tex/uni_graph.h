#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <vector>

namespace tex {

/// The mesh as a graph: a node for each face, an edge between faces that share a mesh edge,
/// and on each node the label of the view that textures the face.
class UniGraph {
public:
    /// 0: no view. k: the view with index k - 1.
    using Label = uint32_t;

    explicit UniGraph(size_t nodes) : adj_lists_(nodes), labels_(nodes, 0) {}

    size_t num_nodes() const { return labels_.size(); }
    size_t num_edges() const { return edges_; }
    /// In the order the edges were added.
    std::span<const uint32_t> neighbours(size_t node) const { return adj_lists_[node]; }

    /// Does nothing when the edge exists.
    void add_edge(uint32_t n1, uint32_t n2);
    bool has_edge(size_t n1, uint32_t n2) const;

    Label get_label(size_t node) const { return labels_[node]; }
    void set_label(size_t node, Label label) { labels_[node] = label; }

    /// The connected groups of nodes that carry `label`, in the order of their smallest node.
    std::vector<std::vector<uint32_t>> get_subgraphs(Label label) const;

private:
    std::vector<std::vector<uint32_t>> adj_lists_;
    std::vector<Label> labels_;
    size_t edges_ = 0;
};

}
