/*
 * Shrinks a labelling problem level by level and carries a solution back down. coarsen lets the
 * criterion group the nodes of the last level and then derives the coarse graph, labels and costs
 * from the groups, in this order, since later steps read what earlier ones left in `coarse` and
 * `groups`. A coarse node's label stands for giving that label to all its members.
 * reproject_solution walks from the coarsest level to level 0. Between levels labels are matched
 * by value, because the same label can have another index on each.
 */
#include "core/mrf/Multilevel.h"

#include "core/base/Parallel.h"

#include <algorithm>
#include <numeric>

namespace mrfkit {

// A flood fill from each node that has no group yet. Starts ascend, so the representative is the
// lowest id of its group and maps to itself, which compute_contiguous_ids needs to count the
// groups.
void GroupSameLabel::group_nodes(std::vector<Id>& representatives, const LevelSet& fine, const std::vector<int32_t>& labelling) const {
    Id nodes = fine.graph->node_count();
    representatives.assign(nodes, none);
    std::vector<int32_t> labels(nodes);
    for (Id n = 0; n < nodes; ++n) labels[n] = fine.label_set->label(n, labelling[n]);
    std::vector<Id> open;
    for (Id start = 0; start < nodes; ++start) {
        if (representatives[start] != none) continue;
        representatives[start] = start;
        open.push_back(start);
        while (!open.empty()) {
            Id node = open.back();
            open.pop_back();
            for (const Incident& next : fine.graph->incidence(node))
                if (representatives[next.node] == none && labels[next.node] == labels[start])
                    representatives[next.node] = start, open.push_back(next.node);
        }
    }
}

Multilevel::Multilevel(Graph& graph, const LabelSet& labels, const CostBundle& costs, const MultilevelCriterion& criterion)
    : criterion(criterion), levels(1) {
    // Level 0 only points to the caller's graph, labels and costs, which must outlive this object.
    levels[0].set = {&graph, &labels, &costs, std::vector<Id>(graph.node_count())};
    std::iota(levels[0].set.node_map.begin(), levels[0].set.node_map.end(), Id(0));
}

std::vector<int32_t> Multilevel::coarsen(const std::vector<int32_t>& labelling) {
    // This refers into `levels`, which push_back may move, so the new level is added last. An
    // exception before that leaves `levels` as it was.
    const LevelSet& fine = levels.back().set;
    Level coarse;
    Groups groups;
    criterion.group_nodes(coarse.set.node_map, fine, labelling);
    compute_contiguous_ids(coarse, groups);
    compute_level_graph_from_node_groups(fine, coarse, groups);
    compute_level_label_set(fine, coarse, groups);
    coarse.costs = std::make_unique<CostBundle>(*coarse.graph);
    compute_level_unaries(fine, coarse, groups);
    compute_level_pairwise(fine, coarse, groups);
    coarse.set.graph = coarse.graph.get(), coarse.set.label_set = coarse.labels.get(), coarse.set.costs = coarse.costs.get();

    std::vector<int32_t> result(coarse.graph->node_count());
    for (Id c = 0; c < result.size(); ++c) {
        Id member = groups.of(c)[0];
        // The group starts with its first member's label. If not all members share that label,
        // index_of gives -1 and the first shared label is taken.
        result[c] = std::max(coarse.labels->index_of(c, fine.label_set->label(member, labelling[member])), 0);
    }
    levels.push_back(std::move(coarse));
    return result;
}

// Turns the representatives in the map into ids from 0 up, in the representatives' order.
void Multilevel::compute_contiguous_ids(Level& coarse, Groups& groups) {
    std::vector<Id>& map = coarse.set.node_map;
    std::vector<uint64_t> marks(map.size()), ids;
    // The map 0, 0, 2, 0, 2 gives the marks 1, 0, 1, 0, 0 and the sums 0, 1, 1, 2, 2, so
    // representatives 0 and 2 become ids 0 and 1.
    parallelFor(map.size(), [&](Id n) { marks[n] = map[n] == n; }, 8192);
    Id count = PlusScan(marks, ids);
    std::vector<uint64_t> sizes(count + 1);
    for (Id& group : map) group = ids[group], ++sizes[group];
    PlusScan(sizes, groups.first_member);
    groups.members.resize(map.size());
    // Filling advances these positions, while first_member must keep the starts. In the same
    // example the members become 0, 1, 3, 2, 4, ascending within each group.
    std::vector<uint64_t> next = groups.first_member;
    for (Id n = 0; n < map.size(); ++n) groups.members[next[map[n]]++] = n;
    coarse.graph = std::make_unique<Graph>(count);
}

// All edges between two groups become one, which weighs as much as they do together.
void Multilevel::compute_level_graph_from_node_groups(const LevelSet& fine, Level& coarse, Groups& groups) {
    struct Crossing { Id to, edge; };
    struct Block {  // of consecutive coarse nodes
        std::vector<Edge> edges;
        std::vector<uint64_t> counts;
        std::vector<Id> fine_edges;
    };
    // Each block collects its own results and they are joined in block order, so edge ids don't
    // depend on the threads.
    constexpr size_t blockSize = 512;
    Id nodes = coarse.graph->node_count();
    std::vector<Block> blocks((nodes + blockSize - 1) / blockSize);
    const std::vector<Id>& map = coarse.set.node_map;
    parallelFor(blocks.size(), [&](size_t b) {
        Block& block = blocks[b];
        std::vector<Crossing> crossings;
        // Only edges to a group with a higher id are taken. An edge between groups is met from
        // both sides but counted once, and one inside a group drops out here.
        for (Id node = b * blockSize; node < std::min<Id>((b + 1) * blockSize, nodes); ++node) {
            crossings.clear();
            for (Id member : groups.of(node))
                for (const Incident& next : fine.graph->incidence(member))
                    if (map[next.node] > node) crossings.push_back({map[next.node], next.edge});
            std::stable_sort(crossings.begin(), crossings.end(), [](const Crossing& a, const Crossing& b) { return a.to < b.to; });
            for (size_t i = 0, end; i < crossings.size(); i = end) {
                float weight = 0;
                for (end = i; end < crossings.size() && crossings[end].to == crossings[i].to; ++end) {
                    weight += fine.graph->edges[crossings[end].edge].weight;
                    block.fine_edges.push_back(crossings[end].edge);
                }
                block.edges.push_back({node, crossings[i].to, weight});
                block.counts.push_back(end - i);
            }
        }
    });
    groups.first_edge.push_back(0);
    for (const Block& block : blocks) {
        for (const Edge& edge : block.edges) coarse.graph->add_edge(edge.a, edge.b, edge.weight);
        // Coarse edge e owns the fine edges from first_edge[e] up to first_edge[e + 1]: counts 2
        // and 1 give 0, 2, 3.
        for (uint64_t count : block.counts) groups.first_edge.push_back(groups.first_edge.back() + count);
        groups.fine_edges.insert(groups.fine_edges.end(), block.fine_edges.begin(), block.fine_edges.end());
    }
    coarse.graph->update_components();
    coarse.graph->sort_incidence_lists();
}

// The labels that all members share, ascending.
void Multilevel::compute_level_label_set(const LevelSet& fine, Level& coarse, const Groups& groups) {
    Id nodes = coarse.graph->node_count();
    std::vector<std::vector<int32_t>> lists(nodes);
    parallelFor(nodes, [&](Id node) {
        std::vector<int32_t>& common = lists[node];
        std::vector<int32_t> sorted;
        for (Id member : groups.of(node)) {
            auto own = fine.label_set->labels(member);
            sorted.assign(own.begin(), own.end());
            if (!std::is_sorted(sorted.begin(), sorted.end())) std::sort(sorted.begin(), sorted.end());
            if (member == groups.of(node)[0]) {
                sorted.erase(std::unique(sorted.begin(), sorted.end()), sorted.end());
                common.swap(sorted);
            } else {
                // Each further member can only shorten the list: 1, 3, 5 followed by a member with
                // 5, 1 leaves 1, 5.
                std::erase_if(common, [&](int32_t label) { return !std::binary_search(sorted.begin(), sorted.end(), label); });
            }
        }
    }, 256);
    coarse.labels = std::make_unique<LabelSet>(nodes);
    for (Id node = 0; node < nodes; ++node) {
        if (lists[node].empty()) throw std::domain_error("Empty label set for at least one supernode!");
        coarse.labels->assign_labels(node, lists[node]);
    }
}

// What the members cost, and the edges between them when both ends carry the same label.
void Multilevel::compute_level_unaries(const LevelSet& fine, Level& coarse, const Groups& groups) {
    Id nodes = coarse.graph->node_count();
    // The bundle keeps pointers to these tables, so the vector must not grow beyond this later.
    coarse.unaries.reserve(nodes);
    for (Id node = 0; node < nodes; ++node) coarse.unaries.emplace_back(node, *coarse.labels);
    for (Id node = 0; node < nodes; ++node) coarse.costs->set_unary(node, coarse.unaries[node]);
    parallelFor(nodes, [&](Id node) {
        std::vector<float>& costs = coarse.unaries[node].costs;
        auto labels = coarse.labels->labels(node);
        for (Id member : groups.of(node)) {
            const UnaryCosts& unary = *fine.costs->unary(member);
            auto own = fine.label_set->labels(member);
            bool enumerable = unary.supports_enumerable_costs();
            // Both lists usually ascend: look from where the last label was found.
            size_t at = 0;
            for (size_t j = 0; j < labels.size(); ++j) {
                while (at < own.size() && own[at] != labels[j]) ++at;
                // The label stands before the place where the search began. It is surely in the
                // list, since coarse labels are common to all members. With own labels 5, 1 and
                // coarse ones 1, 5, label 1 is found at 1, and then 5 only by index_of, at 0.
                if (at == own.size()) at = size_t(fine.label_set->index_of(member, labels[j]));
                costs[j] += enumerable ? unary.get_unary_enumerable(int32_t(at)) : unary.get_unary(labels[j]);
            }
        }
        for (Id member : groups.of(node))
            for (const Incident& next : fine.graph->incidence(member)) {
                // Edges that leave the group are skipped, and the others are taken from their
                // lower end, so that none is added twice.
                if (member >= next.node || coarse.set.node_map[next.node] != node) continue;
                const PairwiseCosts& pairwise = *fine.costs->pairwise(next.edge);
                float weight = fine.graph->edges[next.edge].weight;
                for (size_t j = 0; j < labels.size(); ++j) costs[j] += weight * pairwise.get_pairwise(labels[j], labels[j]);
            }
    }, 256);
}

// Edges that cost the same share that cost. Others are added up in a table, whose edge weighs 1.
void Multilevel::compute_level_pairwise(const LevelSet& fine, Level& coarse, const Groups& groups) {
    coarse.pairwise.resize(coarse.graph->edges.size());
    parallelFor(coarse.pairwise.size(), [&](Id e) {
        Edge& edge = coarse.graph->edges[e];
        auto merged = groups.edges(e);
        const PairwiseCosts& first = *fine.costs->pairwise(merged[0]);
        // Equal costs factor out: Potts costs of 2 on edges that weigh 1 and 0.5 come to 3, as on
        // one edge of weight 1.5. The copy forgets which way each edge ran, so costs shared like
        // this must not change when the labels swap; Potts, linear and quadratic ones don't.
        bool shared = !first.supports_enumerable_costs() && std::all_of(merged.begin() + 1, merged.end(), [&](Id f) {
            const PairwiseCosts* costs = fine.costs->pairwise(f);
            return costs == &first || first.eq(*costs);
        });
        if (shared) {
            coarse.pairwise[e] = first.copy();
            return;
        }
        // The fine weights go into the entries, so the summed weight must not multiply them again.
        edge.weight = 1;
        auto table = std::make_unique<PairwiseTable>(edge.a, edge.b, *coarse.labels);
        auto rows = coarse.labels->labels(edge.a), columns = coarse.labels->labels(edge.b);
        for (Id f : merged) {
            const Edge& own = fine.graph->edges[f];
            const PairwiseCosts& costs = *fine.costs->pairwise(f);
            // A fine edge may run from the second group to the first, and its costs then take the
            // labels the other way round.
            bool forwards = coarse.set.node_map[own.a] == edge.a;
            for (size_t p = 0; p < rows.size(); ++p)
                for (size_t q = 0; q < columns.size(); ++q)
                    table->table[p * columns.size() + q] +=
                        own.weight * (forwards ? costs.get_pairwise(rows[p], columns[q]) : costs.get_pairwise(columns[q], rows[p]));
        }
        coarse.pairwise[e] = std::move(table);
    }, 512);
    for (Id e = 0; e < coarse.pairwise.size(); ++e) coarse.costs->set_pairwise(e, *coarse.pairwise[e]);
}

void Multilevel::reproject_solution(const std::vector<int32_t>& coarse, std::vector<int32_t>& fine) const {
    // Working on a copy lets `coarse` and `fine` be the same vector.
    std::vector<int32_t> above = coarse;
    for (size_t level = levels.size() - 1; level > 0; --level) {
        const LevelSet &upper = levels[level].set, &lower = levels[level - 1].set;
        std::vector<int32_t> below(upper.node_map.size());
        parallelFor(below.size(), [&](Id n) {
            Id group = upper.node_map[n];
            // The group's index becomes a label and then the member's own index: index 0 in 1, 5
            // is label 1, which a member with 5, 1 has at index 1. The member has that label, as
            // coarse lists hold only shared ones.
            below[n] = lower.label_set->index_of(n, upper.label_set->label(group, above[group]));
        }, 4096);
        above.swap(below);
    }
    fine = std::move(above);
}

}
