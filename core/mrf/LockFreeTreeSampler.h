#pragma once

#include "core/mrf/SamplerLoops.h"

namespace mrfkit {

/// Colours a graph so that neighbours differ, once for each graph.
void color_graph(const Graph& graph, bool deterministic, std::vector<uint32_t>& colors);

/// A graph's colouring and, for each colour, the nodes waiting to join a forest.
class Color {
public:
    /// Colours the graph unless that is done already.
    Color(Graph& graph, bool deterministic);

    uint32_t color_count = 0;
    std::vector<Id> bucket_storage;
    std::vector<Id> bucket_starts;                     ///< one more than colours
    std::vector<std::atomic<uint64_t>> bucket_sizes;
    std::atomic<uint64_t> bucket_total{0};

    Id capacity(uint32_t color) const { return bucket_starts[color + 1] - bucket_starts[color]; }
    void append(uint32_t color, Id node) {
        bucket_storage[bucket_starts[color] + bucket_sizes[color].fetch_add(1, std::memory_order_relaxed)] = node;
        bucket_total.fetch_add(1, std::memory_order_relaxed);
    }
};

/// Lets all waiting nodes of one colour join at once: they are no neighbours, so none needs a lock.
template <bool acyclic>
class LockFreeTreeSampler final : public TreeSampler {
public:
    LockFreeTreeSampler(Graph& graph, bool deterministic, uint32_t seed)
        : TreeSampler(graph, deterministic, seed), color(graph, deterministic) {}
    /// All roots of a component have its most frequent colour.
    void draw_roots(uint64_t k, std::vector<Id>& roots) override;
    std::unique_ptr<Tree> sample_forest(const std::vector<Id>& roots, bool with_dependencies, bool allow_partial) override;

private:
    void sample_phase_I();
    void sample_phase_II();
    void sample_rescue();
    void join(Id node, Id parent, Id edge);

    static constexpr size_t max_candidates = 4, max_rescue_roots = 4;
    Color color;
    uint32_t round = 0, current_color = 0;
    std::vector<std::atomic<uint32_t>> node_state;  // 2 and more: in the forest or, when acyclic, shut out of it
    std::vector<std::atomic<uint8_t>> claimed;      // waiting in a bucket
    Appendable<Id> frontier, next_wave;             // joined last; claimed for the colour that is being emptied
    std::atomic<uint64_t> waiting{0};               // nodes that may still join
    std::unique_ptr<Tree> tree;
};

}
