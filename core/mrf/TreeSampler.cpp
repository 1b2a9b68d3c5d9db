#include "core/mrf/LockFreeTreeSampler.h"
#include "core/mrf/OptimisticTreeSampler.h"

#include <algorithm>

namespace mrfkit {

TreeSampler::TreeSampler(const Graph& graph, bool deterministic, uint32_t seed)
    : graph(graph), deterministic(deterministic), seed(seed), component_nodes(graph.component_count), device_("/dev/urandom") {
    for (auto& nodes : component_nodes) nodes.reserve(graph.node_count() / graph.component_count);
    for (Id n = 0; n < graph.node_count(); ++n) component_nodes[graph.component[n]].push_back(n);
}

std::unique_ptr<TreeSampler> make_tree_sampler(TreeSamplerKind kind, bool acyclic, Graph& graph, bool deterministic, uint32_t seed) {
    if (kind == TreeSamplerKind::optimistic) {
        if (acyclic) return std::make_unique<OptimisticTreeSampler<true>>(graph, deterministic, seed);
        return std::make_unique<OptimisticTreeSampler<false>>(graph, deterministic, seed);
    }
    if (kind == TreeSamplerKind::lock_free) {
        if (acyclic) return std::make_unique<LockFreeTreeSampler<true>>(graph, deterministic, seed);
        return std::make_unique<LockFreeTreeSampler<false>>(graph, deterministic, seed);
    }
    return nullptr;
}

template <bool acyclic>
void OptimisticTreeSampler<acyclic>::create_adj_acc() {
    std::vector<uint64_t> degrees(graph.node_count());
    parallelFor(degrees.size(), [&](Id n) { degrees[n] = graph.incidence(n).size(); }, 2048);
    adj_edges.resize(PlusScan(degrees, adj_offsets));
    parallelFor(degrees.size(), [&](Id n) {
        auto own = graph.incidence(n);
        std::copy(own.begin(), own.end(), adj_edges.begin() + std::ptrdiff_t(adj_offsets[n]));
    }, 2048);
}

template <bool acyclic>
void OptimisticTreeSampler<acyclic>::draw_roots(uint64_t k, std::vector<Id>& roots) {
    roots.clear();
    std::mt19937 random(next_seed());
    std::vector<size_t> remaining;
    size_t rest = graph.node_count();
    for (const auto& nodes : component_nodes) remaining.push_back(nodes.size());
    uint64_t wanted = std::max<uint64_t>(std::min<uint64_t>(graph.node_count(), k), remaining.size());
    for (size_t i = 0; i < wanted; ++i, --rest) {
        size_t c = i;  // one for every component first, then by the number of nodes left
        if (i >= remaining.size()) {
            size_t pick = uniform(random, rest - 1);
            for (c = 0; pick >= remaining[c]; ++c) pick -= remaining[c];
        }
        size_t r = uniform(random, remaining[c] - 1);
        roots.push_back(component_nodes[c][r]);
        std::swap(component_nodes[c][r], component_nodes[c][--remaining[c]]);
    }
}

template <bool acyclic>
std::unique_ptr<Tree> OptimisticTreeSampler<acyclic>::sample_forest(const std::vector<Id>& roots, bool with_dependencies,
                                                                    bool allow_partial) {
    Id nodes = graph.node_count();
    tree = std::make_unique<Tree>(nodes);
    create_adj_acc();
    waiting = nodes - roots.size();
    next_queue.clear();
    new_nodes.assign(roots.begin(), roots.end());
    tree_neighbors = std::vector<std::atomic<uint64_t>>(nodes);
    untried = std::vector<std::atomic<uint64_t>>(nodes);
    locks = std::vector<std::atomic<uint8_t>>(nodes);
    queued = std::vector<std::atomic<uint8_t>>(nodes);
    for (Id n = 0; n < nodes; ++n) untried[n] = graph.incidence(n).size();
    for (Id root : roots) tree->set_parent(root, root);

    bool seeds = true;  // the new nodes are roots
    for (;;) {
        current_queue.swap(next_queue);
        next_queue.clear();
        conflicts.clear();
        for (auto& flag : queued) flag.store(0, std::memory_order_relaxed);
        if (!seeds) new_nodes.clear(), sample_phase_I();
        seeds = false;
        sample_phase_II();
        if (acyclic) sample_phase_III();
        for (Id node : new_nodes) next_queue.push_back(node);
        if (next_queue.empty()) {
            if (!acyclic || allow_partial) break;
            new_nodes.clear();
            sample_rescue();
            if (new_nodes.empty()) break;
            seeds = true;
        } else if (!waiting) {
            break;
        }
    }
    tree->finalize(with_dependencies, graph);
    return std::move(tree);
}

template <bool acyclic>
void OptimisticTreeSampler<acyclic>::sample_phase_I() {
    for_each(current_queue.size(), next_seed(), [&](size_t i, std::mt19937& random) {
        Id node = current_queue[i];
        if (tree->parent(node) == none) return;  // removed after a conflict
        if (!try_lock(node)) return queue_once(node);
        uint64_t left = untried[node];
        if (left) {
            Incident* own = &adj_edges[adj_offsets[node]];
            size_t r = uniform(random, left - 1);
            Incident tried = own[r];
            if (tried.node != node && try_lock(tried.node)) {
                if (tree->parent(tried.node) == none && (!acyclic || tree_neighbors[tried.node] < 2)) {
                    tree->set_parent(tried.node, node);
                    tree->set_parent_edge(tried.node, tried.edge);
                    new_nodes.push_back(tried.node);
                    --waiting;
                }
                unlock(tried.node);
            }
            std::swap(own[r], own[left - 1]);
            if (left > 1) queue_once(node);
            --untried[node];
        }
        unlock(node);
    });
}

template <bool acyclic>
void OptimisticTreeSampler<acyclic>::sample_phase_II() {
    for_each(new_nodes.size(), 0, [&](size_t i, std::mt19937&) {
        Id node = new_nodes[i];
        for (const Incident& next : graph.incidence(node)) {
            Id other = next.node;
            if (acyclic && node < other && tree->parent(other) != none && other != tree->parent(node) && node != tree->parent(other))
                conflicts.push_back({node, other});
            if (++tree_neighbors[other] == 2 && acyclic && tree->parent(other) == none) --waiting;
        }
    });
}

// Of two neighbours that joined in the same round one leaves again.
template <bool acyclic>
void OptimisticTreeSampler<acyclic>::sample_phase_III() {
    if (conflicts.empty()) return;
    tbb::concurrent_vector<Id> removed;
    for_each(conflicts.size(), next_seed(), [&](size_t i, std::mt19937& random) {
        Id node = uniform(random, 1) ? conflicts[i].second : conflicts[i].first;
        if (!try_lock(node)) return;
        if (Id parent = tree->parent(node); parent != none) {
            tree->set_parent(node, none);
            tree->set_parent_edge(node, none);
            removed.push_back(node);
            if (parent != node) ++untried[parent];  // its edge to the node, tried in this round
            queue_once(parent);
        }
        unlock(node);
    });
    constexpr uint8_t countedBack = 255;
    for (Id node : removed)
        for (const Incident& next : graph.incidence(node))
            if (--tree_neighbors[next.node] == 1 && tree->parent(next.node) == none) queued[next.node] = countedBack, ++waiting;
    for (Id node : removed)
        if (tree_neighbors[node] < 2 && queued[node] != countedBack) ++waiting;
    std::vector<Id> kept;
    for (Id node : new_nodes)
        if (tree->parent(node) != none) kept.push_back(node);
    new_nodes.assign(kept.begin(), kept.end());
}

template <bool acyclic>
void OptimisticTreeSampler<acyclic>::sample_rescue() {
    for_each(graph.node_count(), 0, [&](size_t node, std::mt19937&) {
        if (tree->parent(node) != none || tree_neighbors[node]) return;
        tree->set_parent(node, node);
        new_nodes.push_back(node);
        --waiting;
    });
}

template class OptimisticTreeSampler<false>;
template class OptimisticTreeSampler<true>;

}
