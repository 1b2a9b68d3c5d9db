#include "core/mrf/LockFreeTreeSampler.h"

#include <algorithm>

namespace mrfkit {
namespace {
constexpr auto relaxed = std::memory_order_relaxed;
}

// Every node starts with the same colour. In each round the nodes that clash choose again; of two that
// chose alike at the same time, the one with the lower id goes into the next round.
void color_graph(const Graph& graph, bool deterministic, std::vector<uint32_t>& colors) {
    std::vector<std::atomic<uint32_t>> chosen(graph.node_count());
    std::atomic<uint32_t> count{1};
    std::vector<Id> work(graph.node_count());
    for (Id n = 0; n < work.size(); ++n) work[n] = n;
    Appendable<Id> again;
    again.reserve(work.size());
    auto loop = [&](auto&& body) {
        if (deterministic) { if (!work.empty()) body(size_t(0), work.size()); }
        else parallelRanges(work.size(), 64, body);
    };
    while (!work.empty()) {
        uint32_t known = count;
        loop([&](size_t begin, size_t end) {
            std::vector<uint8_t> taken(known + 1);
            for (size_t i = begin; i < end; ++i) {
                std::fill(taken.begin(), taken.end(), uint8_t(0));
                for (const Incident& next : graph.incidence(work[i])) taken[chosen[next.node].load(relaxed)] = 1;
                if (!taken[chosen[work[i]].load(relaxed)]) continue;
                // The search leaves out the last entry, so if all known colours are taken the
                // result is `known`, the new colour. On a path 0-1-2, taken in order, round one
                // gives 1, 1, 0, since node 1 finds no known colour free either; node 0 then goes
                // again and takes 0.
                auto free = uint32_t(std::find(taken.begin(), taken.end() - 1, 0) - taken.begin());
                chosen[work[i]].store(free, relaxed);
                uint32_t before = known;
                // Many nodes may take the new colour in one round, but only the first exchange
                // succeeds, so the count grows by one at most.
                if (free == known) count.compare_exchange_strong(before, known + 1);
            }
        });
        again.clear();
        loop([&](size_t begin, size_t end) {
            for (size_t i = begin; i < end; ++i)
                for (const Incident& next : graph.incidence(work[i]))
                    if (work[i] < next.node && chosen[work[i]].load(relaxed) == chosen[next.node].load(relaxed)) {
                        again.push_back(work[i]);
                        break;
                    }
        });
        work.assign(again.begin(), again.end());
    }
    colors.assign(chosen.begin(), chosen.end());
}

Color::Color(Graph& graph, bool deterministic) {
    if (!graph.colored) color_graph(graph, deterministic, graph.colors), graph.colored = true;
    for (uint32_t color : graph.colors) color_count = std::max(color_count, color + 1);
    bucket_storage.resize(graph.node_count());
    bucket_starts.resize(color_count + 1);
    // Counts go one place further on, so that the sums below turn them into starts: colours 0, 1,
    // 0 give 0, 2, 1 and then 0, 2, 3.
    for (uint32_t color : graph.colors) ++bucket_starts[color + 1];
    for (uint32_t c = 0; c < color_count; ++c) bucket_starts[c + 1] += bucket_starts[c];
    bucket_sizes = std::vector<std::atomic<uint64_t>>(color_count);
}

template <bool acyclic>
void LockFreeTreeSampler<acyclic>::draw_roots(uint64_t k, std::vector<Id>& roots) {
    roots.clear();
    std::mt19937 random(next_seed());
    std::vector<Id> counts, own;
    for (const std::vector<Id>& nodes : component_nodes) {
        // A component gets its share of the k roots, but at least one: with 100 nodes and k = 10,
        // a component of 30 gets 3 and one of 5 gets 1.
        uint64_t wanted = std::clamp<uint64_t>(nodes.size() * k / graph.node_count(), 1, graph.node_count());
        counts.assign(color.color_count, 0);
        for (Id node : nodes) ++counts[graph.colors[node]];
        auto rootColor = uint32_t(std::max_element(counts.begin(), counts.end()) - counts.begin());
        own.clear();
        for (Id node : nodes)
            if (graph.colors[node] == rootColor) own.push_back(node);
        for (; wanted && !own.empty(); --wanted) {
            size_t r = uniform(random, own.size() - 1);
            roots.push_back(own[r]);
            // The last candidate fills the gap, so no node is drawn twice.
            own[r] = own.back();
            own.pop_back();
        }
    }
}

template <bool acyclic>
void LockFreeTreeSampler<acyclic>::join(Id node, Id parent, Id edge) {
    tree->set_parent(node, parent);
    tree->set_parent_edge(node, edge);
    // Phase II can only raise this further, so a joined node never passes from 1 to 2 there, which
    // would lower `waiting` a second time.
    node_state[node].store(2, relaxed);
    frontier.push_back(node);
    waiting.fetch_sub(1, relaxed);
}

template <bool acyclic>
std::unique_ptr<Tree> LockFreeTreeSampler<acyclic>::sample_forest(const std::vector<Id>& roots, bool with_dependencies,
                                                                  bool allow_partial) {
    Id nodes = graph.node_count();
    tree = std::make_unique<Tree>(nodes);
    waiting = nodes;
    Id largest = 0;
    for (uint32_t c = 0; c < color.color_count; ++c) largest = std::max(largest, color.capacity(c));
    next_wave.reserve(largest);
    frontier.reserve(nodes);
    frontier.clear();
    claimed = std::vector<std::atomic<uint8_t>>(nodes);
    node_state = std::vector<std::atomic<uint32_t>>(nodes);
    for (Id root : roots) join(root, root, none);
    current_color = roots.empty() ? 0 : graph.colors[roots[0]];

    bool skipJoining = true;  // the roots come first
    for (round = 0; waiting; ++round) {
        if (round && allow_partial && !color.bucket_total) break;
        next_wave.clear();
        if (!skipJoining) frontier.clear(), sample_phase_I();
        skipJoining = false;
        sample_phase_II();
        // The bucket that was emptied now holds the nodes of its colour that were claimed since.
        if (current_color < color.color_count) {
            color.bucket_total -= color.bucket_sizes[current_color];
            std::copy(next_wave.begin(), next_wave.end(), color.bucket_storage.begin() + std::ptrdiff_t(color.bucket_starts[current_color]));
            color.bucket_sizes[current_color] = next_wave.size();
            color.bucket_total += next_wave.size();
        }
        // Nodes may still join, but none is in a bucket, as in a component without a root. After a
        // rescue the next round skips phase I, because the new roots' neighbours must get into
        // buckets first.
        if (!color.bucket_total && !allow_partial && waiting) {
            frontier.clear();
            sample_rescue();
            if (frontier.empty()) break;
            skipJoining = true;
        }
    }
    tree->finalize(with_dependencies, graph);
    return std::move(tree);
}

template <bool acyclic>
void LockFreeTreeSampler<acyclic>::sample_phase_I() {
    uint32_t phaseSeed = deterministic ? seed + round : next_seed();
    std::mt19937 random(phaseSeed);
    // Draws a colour in proportion to its bucket's size: with sizes 3, 0 and 5, a pick of 4 passes
    // the first with 1 left, passes the empty one and stops at colour 2. The buckets must not all
    // be empty, or `bucket_total - 1` would wrap around.
    uint64_t pick = uniform(random, color.bucket_total - 1);
    for (current_color = 0; pick >= color.bucket_sizes[current_color]; ++current_color) pick -= color.bucket_sizes[current_color];
    const Id* bucket = color.bucket_storage.data() + color.bucket_starts[current_color];
    for_each(color.bucket_sizes[current_color], phaseSeed, [&](size_t i, std::mt19937& own) {
        Id node = bucket[i];
        if (acyclic && node_state[node].load(relaxed) > 1) return;
        Incident candidates[max_candidates];
        size_t count = 0;
        // Neighbours have other colours, so none of them joins during this loop. The choice is
        // among the first four that are in the forest.
        for (const Incident& next : graph.incidence(node))
            if (tree->parent(next.node) != none && (candidates[count++] = next, count == max_candidates)) break;
        const Incident& chosen = candidates[count > 1 ? uniform(own, count - 1) : 0];
        join(node, chosen.node, chosen.edge);
    });
}

template <bool acyclic>
void LockFreeTreeSampler<acyclic>::sample_phase_II() {
    for_each(frontier.size(), 0, [&](size_t i, std::mt19937&) {
        for (const Incident& next : graph.incidence(frontier[i])) {
            // The count passes from 1 to 2 at the second edge into the forest. Joining could then
            // close a cycle, so the node no longer counts as waiting; just one thread gets the old
            // value 1.
            if (acyclic && node_state[next.node].fetch_add(1, relaxed) == 1) waiting.fetch_sub(1, relaxed);
            if (node_state[next.node].load(relaxed) > 1) continue;
            uint8_t free = 0;
            if (claimed[next.node].load(relaxed) || !claimed[next.node].compare_exchange_strong(free, 1)) continue;
            uint32_t own = graph.colors[next.node];
            // The current bucket still counts its old entries, and append would write behind them.
            if (own == current_color) next_wave.push_back(next.node);
            else color.append(own, next.node);
        }
    });
}

template <bool acyclic>
void LockFreeTreeSampler<acyclic>::sample_rescue() {
    constexpr uint32_t open = ~0u;
    std::atomic<uint32_t> rescueColor{open};
    for_each(graph.node_count(), 0, [&](size_t node, std::mt19937&) {
        if (tree->parent(node) != none || node_state[node].load(relaxed)) return;
        uint32_t own = graph.colors[node], expected = open;
        // The first node to get here fixes the colour. A failed exchange leaves that colour in
        // `expected`, and nodes of other colours drop out, so the new roots are no neighbours.
        if (!rescueColor.compare_exchange_strong(expected, own) && expected != own) return;
        if (frontier.size() < max_rescue_roots) join(node, node, none);
    });
}

template class LockFreeTreeSampler<false>;
template class LockFreeTreeSampler<true>;

}
