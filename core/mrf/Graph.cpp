/*
 * Builds a graph's neighbour lists and connected components, and computes prefix sums in parallel.
 * add_edge only collects edges; update_components then lays the lists end to end in incident_,
 * with first_ marking where each begins, and sort_incidence_lists reorders them within those
 * bounds.
 */
#include "core/mrf/Graph.h"

#include "core/base/Parallel.h"

#include <algorithm>
#include <stdexcept>
#include <tbb/blocked_range.h>
#include <tbb/parallel_scan.h>

namespace mrfkit {

void Graph::add_edge(Id a, Id b, float weight) {
    if (std::max(a, b) >= node_count_)
        throw std::runtime_error("Graph::add_edge: At least one ID larger than number of nodes in the graph.");
    edges.push_back({a, b, weight});
}

void Graph::update_components() {
    first_.assign(node_count_ + 1, 0);
    for (const Edge& edge : edges) ++first_[edge.a], ++first_[edge.b];
    Id end = 0;
    // The sums are where each list ends, and the filling below moves them down to the starts.
    // Edges 0-1 and 1-2 give the counts 1, 2, 1, 0, the ends 1, 3, 4, 4 and finally the starts 0,
    // 1, 3, 4.
    for (Id& first : first_) end += first, first = end;
    incident_.resize(2 * edges.size());
    for (Id e = edges.size(); e-- > 0;) {  // backwards, so that each list ends up in the order of the edges
        const Edge& edge = edges[e];
        incident_[--first_[edge.b]] = {e, edge.a};
        incident_[--first_[edge.a]] = {e, edge.b};
    }

    std::fill(component.begin(), component.end(), none);
    component_count = 0;
    std::vector<Id> open;
    // Starts ascend, so components are numbered in the order of their lowest nodes. A node gets
    // its number before it is pushed and so is pushed once.
    for (Id start = 0; start < node_count_; ++start) {
        if (component[start] != none) continue;
        component[start] = component_count;
        open.push_back(start);
        while (!open.empty()) {
            Id node = open.back();
            open.pop_back();
            for (const Incident& next : incidence(node))
                if (component[next.node] == none) component[next.node] = component_count, open.push_back(next.node);
        }
        ++component_count;
    }
}

void Graph::sort_incidence_lists() {
    parallelFor(node_count_, [&](Id node) {
        std::sort(incident_.begin() + std::ptrdiff_t(first_[node]), incident_.begin() + std::ptrdiff_t(first_[node + 1]),
                  [](const Incident& a, const Incident& b) { return a.node != b.node ? a.node < b.node : a.edge < b.edge; });
    }, 1024);
}

uint64_t PlusScan(const std::vector<uint64_t>& input, std::vector<uint64_t>& output) {
    output.resize(input.size());
    using Range = tbb::blocked_range<size_t>;
    return tbb::parallel_scan(Range(0, input.size(), 16384), uint64_t(0), [&](const Range& range, uint64_t sum, bool final) {
        for (size_t i = range.begin(); i < range.end(); ++i) {
            // Read before the write, so input and output may be the same vector. A range may first
            // be visited for its sum alone, with `final` false. 3, 1, 2 gives 0, 3, 4 and returns
            // 6.
            uint64_t value = input[i];
            if (final) output[i] = sum;
            sum += value;
        }
        return sum;
    }, std::plus<uint64_t>());
}

}
