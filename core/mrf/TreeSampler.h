#pragma once

#include "core/mrf/Tree.h"

#include <memory>
#include <random>

namespace mrfkit {

enum class TreeSamplerKind { optimistic = 0, lock_free = 1 };

/// Grows a random forest in a graph whose components are known. One sampler serves one forest.
///
/// `acyclic` samplers admit a node only while it touches the forest once: the forest's own edges are then
/// the only ones between its nodes, and solving it exactly never raises the whole graph's cost.
/// The others can reach every node of a component that holds a root.
class TreeSampler {
public:
    /// `deterministic`: everything follows from the graph and `seed`; the sampler then works on one thread.
    TreeSampler(const Graph& graph, bool deterministic, uint32_t seed);
    virtual ~TreeSampler() = default;

    /// Replaces `roots` by about `k` nodes, at least one in every component.
    virtual void draw_roots(uint64_t k, std::vector<Id>& roots) = 0;

    /// Without `allow_partial` further roots are added until no node could be one.
    virtual std::unique_ptr<Tree> sample_forest(const std::vector<Id>& roots, bool with_dependencies, bool allow_partial) = 0;

protected:
    uint32_t next_seed() { return deterministic ? seed : device_(); }

    /// Runs `body(index, random)` over [0, count), each stretch with a generator of its own.
    template <class Body>
    void for_each(size_t count, uint32_t phaseSeed, Body&& body) const;

    const Graph& graph;
    const bool deterministic;
    const uint32_t seed;
    std::vector<std::vector<Id>> component_nodes;

private:
    std::random_device device_;
};

std::unique_ptr<TreeSampler> make_tree_sampler(TreeSamplerKind kind, bool acyclic, Graph& graph, bool deterministic, uint32_t seed);

/// A whole number in [0, most].
inline size_t uniform(std::mt19937& random, size_t most) { return size_t((uint64_t(random()) * (uint64_t(most) + 1)) >> 32); }

}
