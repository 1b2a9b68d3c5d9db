#include "core/mrf/TreeOptimizer.h"

#include "core/base/Parallel.h"
#include "core/mrf/NodeSolver.h"

#include <algorithm>
#include <atomic>
#include <numeric>
#include <tbb/parallel_for_each.h>
#include <tbb/scalable_allocator.h>

namespace mrfkit {
namespace {
constexpr size_t grain = 4096;

// Adds up in blocks of a fixed size, so that rounding doesn't depend on the number of cores.
template <class Term>
double sum(size_t count, Term&& term) {
    std::vector<double> blocks((count + grain - 1) / grain);
    parallelFor(blocks.size(), [&](size_t b) {
        double block = 0;
        for (size_t i = b * grain; i < std::min((b + 1) * grain, count); ++i) block += double(term(i));
        blocks[b] = block;
    });
    return std::accumulate(blocks.begin(), blocks.end(), 0.0);
}
}

double TreeOptimizer::objective(const std::vector<int32_t>& solution) const {
    double unary = sum(graph_->node_count(), [&](Id n) {
        const UnaryCosts& costs = *costs_->unary(n);
        return costs.supports_enumerable_costs() ? costs.get_unary_enumerable(solution[n])
                                                 : costs.get_unary(labels_->label(n, solution[n]));
    });
    return unary + sum(graph_->edges.size(), [&](Id e) {
        const Edge& edge = graph_->edges[e];
        return edge.weight * costs_->pairwise(e)->get_pairwise(labels_->label(edge.a, solution[edge.a]),
                                                               labels_->label(edge.b, solution[edge.b]));
    });
}

CombinatorialDynamicProgramming::~CombinatorialDynamicProgramming() {
    for (float* table : value_tables) scalable_free(table);  // what an exception left
}

double CombinatorialDynamicProgramming::optimize(std::vector<int32_t>& solution) {
    if (!graph_ || !tree_ || !labels_ || !costs_) throw std::domain_error("Data for optimization problem incomplete!");
    leaves.clear(), roots.clear();
    discover_leaves();
    allocate_memory();
    bottom_up_opt();
    top_down_opt(solution);
    return objective(solution);
}

void CombinatorialDynamicProgramming::discover_leaves() {
    for (Id n = 0; n < tree_->node_count(); ++n) {
        if (tree_->parent(n) == none) continue;
        if (tree_->parent(n) == n) roots.push_back(n);
        if (tree_->children(n).empty()) leaves.push_back(n);
    }
}

void CombinatorialDynamicProgramming::allocate_memory() {
    std::vector<uint64_t> lengths(tree_->node_count());
    parallelFor(lengths.size(), [&](Id n) {
        if (tree_->parent(n) != none) lengths[n] = uint64_t(labels_->label_set_size(tree_->parent(n)));
    }, grain);
    if (uint64_t needed = PlusScan(lengths, argmin_offsets); needed > argmin_room) {
        argmin_buffer.reset();
        argmin_buffer = std::make_unique_for_overwrite<int32_t[]>(needed);
        argmin_room = needed;
    }
    value_tables.resize(lengths.size(), nullptr);
}

// A node is solved by whoever solved the last of its children, so nothing waits.
void CombinatorialDynamicProgramming::bottom_up_opt() {
    std::vector<std::atomic<uint32_t>> unsolved(tree_->node_count());
    parallelFor(unsolved.size(), [&](Id n) { unsolved[n].store(uint32_t(tree_->children(n).size()), std::memory_order_relaxed); }, grain);
    parallelRanges(leaves.size(), 64, [&](size_t begin, size_t end) {
        DPScratch scratch;
        for (size_t i = begin; i < end; ++i)
            for (Id n = leaves[i];;) {
                Id parent = tree_->parent(n);
                auto size = size_t(labels_->label_set_size(parent)) * sizeof(float);
                value_tables[n] = static_cast<float*>(scalable_malloc(std::max<size_t>(size, 1)));
                if (!value_tables[n]) throw std::bad_alloc();
                solve_node({n, parent, *graph_, *tree_, *labels_, *costs_, value_tables.data(),
                            use_dependencies_ ? current_solution_.data() : nullptr, value_tables[n],
                            argmin_buffer.get() + argmin_offsets[n]}, scratch);
                for (Id child : tree_->children(n)) scalable_free(std::exchange(value_tables[child], nullptr));
                if (parent == n || unsolved[parent].fetch_sub(1) != 1) break;
                n = parent;
            }
    });
}

void CombinatorialDynamicProgramming::top_down_opt(std::vector<int32_t>& solution) {
    for (Id root : roots) {
        float* values = std::exchange(value_tables[root], nullptr);
        solution[root] = int32_t(std::min_element(values, values + labels_->label_set_size(root)) - values);
        scalable_free(values);
    }
    // A task follows its part of the tree for a while and then offers the rest to others.
    tbb::parallel_for_each(roots.begin(), roots.end(), [&](Id start, tbb::feeder<Id>& feeder) {
        std::vector<Id> open{start};
        for (size_t done = 0; !open.empty() && done < grain; ++done) {
            Id n = open.back();
            open.pop_back();
            for (Id child : tree_->children(n)) {
                solution[child] = argmin_buffer[argmin_offsets[child] + uint64_t(solution[n])];
                open.push_back(child);
            }
        }
        for (Id rest : open) feeder.add(rest);
    });
}

}
