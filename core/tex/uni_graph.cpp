#include "core/tex/uni_graph.h"

#include <algorithm>
#include <cassert>

namespace tex {

bool UniGraph::has_edge(size_t n1, uint32_t n2) const {
    assert(n1 < num_nodes() && n2 < num_nodes());
    return std::find(adj_lists_[n1].begin(), adj_lists_[n1].end(), n2) != adj_lists_[n1].end();
}

void UniGraph::add_edge(uint32_t n1, uint32_t n2) {
    if (has_edge(n1, n2)) return;
    adj_lists_[n1].push_back(n2);
    adj_lists_[n2].push_back(n1);
    ++edges_;
}

std::vector<std::vector<uint32_t>> UniGraph::get_subgraphs(Label label) const {
    std::vector<std::vector<uint32_t>> groups;
    std::vector<bool> used(num_nodes());
    for (size_t start = 0; start < num_nodes(); ++start) {
        if (labels_[start] != label || used[start]) continue;
        std::vector<uint32_t>& group = groups.emplace_back(1, uint32_t(start));
        used[start] = true;
        for (size_t next = 0; next < group.size(); ++next)  // the group is its own queue
            for (uint32_t neighbour : adj_lists_[group[next]])
                if (labels_[neighbour] == label && !used[neighbour]) {
                    used[neighbour] = true;
                    group.push_back(neighbour);
                }
    }
    return groups;
}

}
