/*
 * Checks that an edge added again in reverse isn't counted twice, and that subgraphs are connected
 * groups of one label.
 */
#include "core/tex/uni_graph.h"

#include <gtest/gtest.h>

namespace tex {

TEST(UniGraph, GroupsAreConnectedThroughTheirOwnLabel) {
    UniGraph graph(6);  // a path 0-1-2-3-4, and 5 alone
    for (uint32_t n : {0, 1, 2, 3}) graph.add_edge(n, n + 1);
    graph.add_edge(1, 0);
    EXPECT_EQ(graph.num_edges(), 4u);
    // Cuts the path in two for label 0.
    graph.set_label(2, 7);
    using Groups = std::vector<std::vector<uint32_t>>;
    EXPECT_EQ(graph.get_subgraphs(0), (Groups{{0, 1}, {3, 4}, {5}}));
    EXPECT_EQ(graph.get_subgraphs(7), (Groups{{2}}));
    EXPECT_TRUE(graph.get_subgraphs(1).empty());
}

}
