#pragma once

#include "core/mrf/Graph.h"

#include <stdexcept>

namespace mrfkit {

/// A forest over some nodes of a graph.
class Tree {
public:
    explicit Tree(Id nodes) : parent_(nodes, none), parent_edge_(nodes, none) {}

    Id node_count() const { return parent_.size(); }
    Id parent(Id node) const { return parent_[checked(node)]; }             ///< itself for a root, `none` outside the forest
    Id parent_edge(Id node) const { return parent_edge_[checked(node)]; }   ///< `none` for a root
    std::span<const Id> children(Id node) const { return list(children_, first_child_, node); }
    /// The node's edges to neighbours that are neither its parent nor its child.
    std::span<const Incident> dependencies(Id node) const { return list(dependencies_, first_dependency_, node); }

    /// Throw std::invalid_argument after `finalize` with dependencies.
    void set_parent(Id node, Id parent) { modifiable(), parent_[node] = parent; }
    void set_parent_edge(Id node, Id edge) { modifiable(), parent_edge_[node] = edge; }

    /// Lists the children and, if asked for, the dependencies; they are empty before.
    void finalize(bool with_dependencies, const Graph& graph);

private:
    Id checked(Id node) const {
        if (node >= parent_.size()) throw std::out_of_range("Node ID out of range.");
        return node;
    }
    void modifiable() const {
        if (finished_) throw std::invalid_argument("Tree modification disabled.");
    }
    template <class T>
    std::span<const T> list(const std::vector<T>& all, const std::vector<uint64_t>& first, Id node) const {
        checked(node);
        if (first.empty()) return {};
        return {all.data() + first[node], all.data() + first[node + 1]};
    }

    std::vector<Id> parent_, parent_edge_;
    std::vector<Id> children_;
    std::vector<Incident> dependencies_;
    std::vector<uint64_t> first_child_, first_dependency_;  // one more than nodes
    bool finished_ = false;
};

}
