#include "core/mrf/Tree.h"

#include "core/base/Parallel.h"

namespace mrfkit {

void Tree::finalize(bool with_dependencies, const Graph& graph) {
    if (finished_) return;
    Id nodes = node_count();
    // Both lists follow the order of the node's edges.
    auto build = [&](std::vector<uint64_t>& first, auto& all, auto&& belongs, auto&& entry) {
        std::vector<uint64_t> sizes(nodes + 1);
        parallelFor(nodes, [&](Id n) {
            if (parent_[n] == none) return;
            for (const Incident& next : graph.incidence(n)) sizes[n] += belongs(n, next);
        }, 2048);
        all.resize(PlusScan(sizes, first));
        parallelFor(nodes, [&](Id n) {
            if (parent_[n] == none) return;
            auto* to = all.data() + first[n];
            for (const Incident& next : graph.incidence(n))
                if (belongs(n, next)) *to++ = entry(next);
        }, 2048);
    };
    auto isChild = [&](Id n, const Incident& next) { return parent_[next.node] == n && parent_edge_[next.node] == next.edge; };
    build(first_child_, children_, isChild, [](const Incident& next) { return next.node; });
    if (!with_dependencies) return;
    build(first_dependency_, dependencies_,
          [&](Id n, const Incident& next) { return next.node != parent_[n] && parent_[next.node] != n; },
          [](const Incident& next) { return next; });
    finished_ = true;
}

}
