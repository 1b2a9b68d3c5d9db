#pragma once

#include "core/mrf/SamplerLoops.h"

#include <tbb/concurrent_vector.h>

namespace mrfkit {

/// Every node of the forest tries one random edge a round. Nodes are guarded by locks that nobody waits for:
/// who finds one held tries again in the next round.
template <bool acyclic>
class OptimisticTreeSampler final : public TreeSampler {
public:
    using TreeSampler::TreeSampler;
    void draw_roots(uint64_t k, std::vector<Id>& roots) override;
    std::unique_ptr<Tree> sample_forest(const std::vector<Id>& roots, bool with_dependencies, bool allow_partial) override;

private:
    void create_adj_acc();
    void sample_phase_I();
    void sample_phase_II();
    void sample_phase_III();
    void sample_rescue();
    void queue_once(Id node) { if (!queued[node].exchange(1)) next_queue.push_back(node); }
    bool try_lock(Id node) {
        uint8_t free = 0;
        return locks[node].compare_exchange_strong(free, 1);
    }
    void unlock(Id node) { locks[node] = 0; }

    std::vector<uint64_t> adj_offsets;
    std::vector<Incident> adj_edges;               // each node's untried edges first
    tbb::concurrent_vector<Id> current_queue, next_queue, new_nodes;
    tbb::concurrent_vector<std::pair<Id, Id>> conflicts;
    std::unique_ptr<Tree> tree;
    std::vector<std::atomic<uint64_t>> untried, tree_neighbors;
    std::vector<std::atomic<uint8_t>> locks, queued;
    std::atomic<uint64_t> waiting{0};              // nodes that may still join
};

}
