/*
 * Checks the solver and its parts against brute force on problems small enough to try every
 * labelling, and against rules on larger ones: how forests are shaped, that passes do not raise
 * the cost, that coarse levels agree with the finest, and that the number of cores changes
 * nothing. Problems are drawn from fixed seeds, and Small turns one into the graph, label sets and
 * costs that the optimizers take. Problem and solve speak in labels, while the optimizers'
 * solutions hold, for each node, an index into its candidates.
 */
#include "core/mrf/LockFreeTreeSampler.h"
#include "core/mrf/Multilevel.h"
#include "core/mrf/Solver.h"
#include "core/mrf/TreeOptimizer.h"
#include "core/tex/view_selection.h"

#include <gtest/gtest.h>
#include <tbb/global_control.h>

using namespace mrfkit;

namespace {
// A grid of triangles without holes, as faces of a sheet.
std::vector<std::pair<uint32_t, uint32_t>> sheetEdges(uint32_t side) {
    // Each square holds an even and an odd triangle. The odd one joins its partner; the even one
    // joins the odd triangle of the square before it in the row and that of the square one row
    // back. With side 2, face 6 meets 5 and 3, and the eight faces have eight edges, so there is a
    // cycle.
    std::vector<std::pair<uint32_t, uint32_t>> edges;
    for (uint32_t face = 0; face < 2 * side * side; ++face) {
        if (face % 2) edges.push_back({face - 1, face});
        else if (face / 2 % side) edges.push_back({face - 1, face});
        if (face % 2 == 0 && face >= 2 * side) edges.push_back({face + 1 - 2 * side, face});
    }
    return edges;
}

// The candidates of node n lie from first[n] up to first[n + 1], in rising order of label. A label
// is kept two times in three, with a cost from 0 to just under 2.5.
Problem randomProblem(uint32_t nodes, int labels, uint32_t seed, std::vector<std::pair<uint32_t, uint32_t>> edges) {
    std::mt19937 random(seed);
    Problem problem;
    for (uint32_t n = 0; n < nodes; ++n) {
        for (int label = 0; label < labels; ++label)
            if (random() % 3) problem.labels.push_back(label), problem.costs.push_back(float(random() % 1000) / 400);
        // A node left without candidates gets one extra label beyond the normal range. Counting
        // through the labellings relies on each node having at least one.
        if (problem.labels.size() == problem.first.back()) problem.labels.push_back(labels), problem.costs.push_back(1);
        problem.first.push_back(problem.labels.size());
    }
    problem.edges = std::move(edges);
    return problem;
}

// Calls `visit` with every way to pick one candidate index for each node.
template <class Visit>
void everyLabelling(const std::vector<int32_t>& sizes, Visit&& visit) {
    // Counts like an odometer with the first node turning fastest: sizes {2, 3} give 00, 10, 01,
    // 11, 02, 12. A node that reaches its size goes back to 0 and carries to the next; when the
    // carry runs off the end, n equals the size and the outer loop stops. For no nodes, visit is
    // not called.
    std::vector<int32_t> picked(sizes.size(), 0);
    for (size_t n = 0; n < sizes.size();) {
        visit(picked);
        for (n = 0; n < sizes.size() && ++picked[n] == sizes[n]; ++n) picked[n] = 0;
    }
}

// Tries the product of all candidate counts, at most 4^8 = 65536 for the problems used here.
// Picked indices are turned into labels first, because cost takes labels.
double leastCost(const Problem& problem) {
    std::vector<int32_t> sizes, labels(problem.nodes());
    for (size_t n = 0; n < problem.nodes(); ++n) sizes.push_back(int32_t(problem.first[n + 1] - problem.first[n]));
    double least = 1e30;
    everyLabelling(sizes, [&](const std::vector<int32_t>& picked) {
        for (size_t n = 0; n < labels.size(); ++n) labels[n] = problem.labels[problem.first[n] + size_t(picked[n])];
        least = std::min(least, cost(problem, labels));
    });
    return least;
}

// A small problem with its costs, to be changed at will.
struct Small {
    Graph graph;
    LabelSet labels;
    std::unique_ptr<CostBundle> costs;
    std::vector<UnaryTable> unaries;
    std::vector<std::unique_ptr<PairwiseCosts>> pairwise;

    // The order matters: edges and components first, then the cost bundle built on that graph,
    // then the labels of a node before the unary table sized by them. The generator is shared with
    // the caller, so edge weights (0.5, 1.5 or 2.5) and cost kinds follow from its seed.
    Small(const Problem& problem, std::mt19937& random, int kinds) : graph(problem.nodes()), labels(problem.nodes(), true) {
        for (auto [a, b] : problem.edges) graph.add_edge(a, b, 0.5f + float(random() % 3));
        graph.update_components();
        costs = std::make_unique<CostBundle>(graph);
        // Room for all tables is made beforehand, so that a table already handed to the bundle
        // does not move when the next is added. The pairwise costs keep their addresses through
        // their pointers.
        unaries.reserve(problem.nodes());
        for (Id n = 0; n < problem.nodes(); ++n) {
            labels.assign_labels(n, {&problem.labels[problem.first[n]], problem.first[n + 1] - problem.first[n]});
            unaries.emplace_back(n, labels);
            for (size_t j = 0; j < unaries[n].costs.size(); ++j) unaries[n].costs[j] = problem.costs[problem.first[n] + j];
            costs->set_unary(n, unaries[n]);
        }
        for (Id e = 0; e < graph.edges.size(); ++e) {
            // With kinds at 1 each edge gets the Potts cost; with 4 the tables join in.
            switch (random() % uint32_t(kinds)) {
                case 0: pairwise.push_back(std::make_unique<PairwisePotts>(1.f)); break;
                case 1: pairwise.push_back(std::make_unique<PairwiseTruncatedLinear>(0.4f, 1.f)); break;
                case 2: pairwise.push_back(std::make_unique<PairwiseTruncatedQuadratic>(0.3f, 1.5f)); break;
                default: {
                    auto table = std::make_unique<PairwiseTable>(graph.edges[e].a, graph.edges[e].b, labels);
                    // The entries are drawn independently, so the table need be neither symmetric
                    // nor zero for equal labels. Mixing up the two ends of an edge would change
                    // the cost.
                    for (float& value : table->table) value = float(random() % 100) / 50;
                    pairwise.push_back(std::move(table));
                }
            }
            costs->set_pairwise(e, *pairwise[e]);
        }
    }
    // Measuring needs no tree, so none is set.
    double cost(const std::vector<int32_t>& solution) const {
        CombinatorialDynamicProgramming optimizer;
        optimizer.set_graph(&graph), optimizer.set_label_set(&labels), optimizer.set_costs(costs.get());
        return optimizer.objective(solution);
    }
    // The solution goes in as the starting point and is overwritten with the improved one; the
    // return value is the cost after the pass.
    double improve(const Tree& tree, std::vector<int32_t>& solution) const {
        CombinatorialDynamicProgramming optimizer;
        optimizer.set_graph(&graph), optimizer.set_label_set(&labels), optimizer.set_costs(costs.get()), optimizer.set_tree(&tree);
        optimizer.set_current_solution(solution);
        return optimizer.optimize(solution);
    }
};
}

TEST(Solver, FindsTheLeastCostOfTreesAndNearlyOfSmallGraphs) {
    double found = 0, least = 0;
    for (uint32_t seed = 0; seed < 60; ++seed) {
        std::mt19937 random(seed);
        std::vector<std::pair<uint32_t, uint32_t>> edges;
        // Linking each node to one with a smaller number makes a connected graph without cycles.
        for (uint32_t n = 1; n < 8; ++n) edges.push_back({random() % n, n});
        bool tree = seed % 2;
        // Even seeds take the sheet of 2 * 2 * 2 = 8 faces instead, matching the eight nodes.
        if (!tree) edges = sheetEdges(2);
        Problem problem = randomProblem(8, 4, seed, edges);
        Labelling result = solve(problem);
        double best = leastCost(problem);
        // The reported cost must belong to the labels returned, and it cannot lie below the true
        // minimum. On trees it has to reach it.
        EXPECT_NEAR(result.cost, cost(problem, result.labels), 1e-4);
        EXPECT_GE(result.cost, best - 1e-4);
        if (tree) { EXPECT_NEAR(result.cost, best, 1e-4) << seed; }
        found += result.cost, least += best;
    }
    // With cycles an exact answer is not demanded of each problem; the sum over the 60 seeds may
    // exceed the least by under half a percent.
    EXPECT_LT(found, 1.005 * least);
}

TEST(Solver, IsExactOnTreesForEveryKindOfCost) {
    for (uint32_t seed = 0; seed < 40; ++seed) {
        std::mt19937 random(seed);
        std::vector<std::pair<uint32_t, uint32_t>> edges;
        for (uint32_t n = 1; n < 6; ++n) {
            uint32_t other = random() % n;
            // The ends are swapped at random, so a parent is sometimes the first node of its edge
            // and sometimes the second. Tables must be read the right way round in both cases.
            edges.push_back(random() % 2 ? std::pair{other, n} : std::pair{n, other});
        }
        Small small(randomProblem(6, 6, seed, edges), random, 4);
        std::vector<int32_t> sizes, solution(6, 0);
        for (Id n = 0; n < 6; ++n) sizes.push_back(small.labels.label_set_size(n));
        auto sampler = make_tree_sampler(TreeSamplerKind::optimistic, false, small.graph, true, seed);
        std::vector<Id> roots;
        // The graph is one tree, so a single root is enough to reach all six nodes.
        sampler->draw_roots(1, roots);
        double found = small.improve(*sampler->sample_forest(roots, true, true), solution), least = 1e30;
        // At most 6^6 = 46656 labellings, measured with the same objective that the optimizer
        // reports.
        everyLabelling(sizes, [&](const std::vector<int32_t>& picked) { least = std::min(least, small.cost(picked)); });
        EXPECT_NEAR(found, least, 1e-4) << seed;
    }
}

TEST(Solver, SamplersGrowForests) {
    // 3200 faces, the pair 3200 and 3201, and node 3202 alone make three components.
    constexpr uint32_t side = 40, nodes = 2 * side * side + 3;
    Graph graph(nodes);  // a sheet, a pair and a single node
    for (auto [a, b] : sheetEdges(side)) graph.add_edge(a, b, 1);
    graph.add_edge(nodes - 3, nodes - 2, 1);
    graph.update_components();
    ASSERT_EQ(graph.component_count, 3u);
    for (auto kind : {TreeSamplerKind::optimistic, TreeSamplerKind::lock_free})
        for (bool acyclic : {false, true})
            for (bool deterministic : {false, true})
                for (bool partial : {false, true}) {
                    SCOPED_TRACE(testing::Message() << int(kind) << acyclic << deterministic << partial);
                    auto grow = [&] {
                        auto sampler = make_tree_sampler(kind, acyclic, graph, deterministic, 7);
                        std::vector<Id> roots;
                        sampler->draw_roots(20, roots);
                        // Each component needs a root of its own, or its nodes could not be
                        // reached.
                        EXPECT_GE(roots.size(), 3u);
                        return sampler->sample_forest(roots, true, partial);
                    };
                    auto tree = grow();
                    size_t inside = 0, links = 0;
                    for (Id n = 0; n < nodes; ++n) {
                        Id parent = tree->parent(n);
                        size_t touching = 0;
                        // A root is its own parent and a node outside the forest has none. This
                        // counts the neighbours that are inside.
                        for (const Incident& next : graph.incidence(n)) touching += tree->parent(next.node) != none;
                        // Inside the forest, each neighbour is a child, the parent or a
                        // dependency, and is counted once. Nodes outside carry neither children
                        // nor dependencies.
                        EXPECT_EQ(tree->children(n).size() + tree->dependencies(n).size() + (parent != n && parent != none),
                                  parent == none ? 0 : graph.incidence(n).size());
                        if (parent == none) {
                            // Unless partial growth is allowed, a node may be missing only where
                            // the forest passes next to it.
                            if (!partial) { EXPECT_GT(touching, 0u); }
                            continue;
                        }
                        ++inside, links += parent != n;
                        // In an acyclic forest two inside nodes are neighbours only where one is
                        // the other's parent, so nothing remains for dependencies.
                        if (acyclic) { EXPECT_EQ(touching, tree->children(n).size() + (parent != n)); }
                        Id steps = 0;
                        // Climbing from any node has to end at a root; as many steps as there are
                        // nodes would mean going round in a circle.
                        for (Id up = n; tree->parent(up) != up && steps < nodes; up = tree->parent(up)) ++steps;
                        ASSERT_LT(steps, nodes);  // no cycle
                    }
                    if (!acyclic) { EXPECT_EQ(inside, nodes); }
                    EXPECT_GT(links, nodes / 2);
                    if (!deterministic) continue;
                    // The same seed must give the same parents, but just in deterministic mode;
                    // otherwise the threads may decide.
                    auto again = grow();
                    for (Id n = 0; n < nodes; ++n) ASSERT_EQ(tree->parent(n), again->parent(n));
                }
    for (const Edge& edge : graph.edges) EXPECT_NE(graph.colors[edge.a], graph.colors[edge.b]);
}

TEST(Solver, AcyclicForestsNeverRaiseTheCost) {
    std::mt19937 random(3);
    Small small(randomProblem(2 * 400, 8, 3, sheetEdges(20)), random, 4);
    std::vector<int32_t> solution(800, 0);
    // The start takes each node's first candidate, which leaves plenty to gain.
    double before = small.cost(solution), first = before;
    for (uint32_t seed = 0; seed < 20; ++seed) {
        auto sampler = make_tree_sampler(TreeSamplerKind::lock_free, true, small.graph, true, seed);
        std::vector<Id> roots;
        sampler->draw_roots(4, roots);
        // Each pass starts from the previous solution. Nodes outside the forest stay as they are
        // and the present labels remain a possible choice, so the best choice along the forest
        // cannot cost more; the small margin is for rounding.
        double now = small.improve(*sampler->sample_forest(roots, true, true), solution);
        EXPECT_LE(now, before + 1e-3);
        before = now;
    }
    // Standing still would satisfy the check above, so twenty different forests together must save
    // more than 30 percent.
    EXPECT_LT(before, 0.7 * first);
}

// Whatever labels a coarse level carries, they cost there what they cost on the faces.
TEST(Solver, CoarseLevelsCostWhatTheFinestDoes) {
    for (int kinds : {1, 4}) {
        std::mt19937 random(11);
        Problem problem = randomProblem(2 * 100, 5, 4, sheetEdges(10));
        // Other labels end at 5, so 9 replaces the last candidate without clashing or disturbing
        // the rising order.
        for (size_t n = 0; n < problem.nodes(); ++n)  // label 9 for all, so that groups can form
            problem.labels[problem.first[n + 1] - 1] = 9;
        Small small(problem, random, kinds);
        std::vector<int32_t> solution;
        // About two nodes in three take their last candidate, label 9, which gives neighbours with
        // equal labels to merge. The rest take their first.
        for (Id n = 0; n < 200; ++n) solution.push_back(random() % 3 ? small.labels.label_set_size(n) - 1 : 0);
        GroupSameLabel criterion;
        Multilevel levels(small.graph, small.labels, *small.costs, criterion);
        std::vector<int32_t> coarse = solution, fine;
        for (int step = 0; step < 3; ++step) {
            // Each step coarsens the solution as the random changes below left it, so later levels
            // are also built from labellings no optimizer would choose.
            coarse = levels.coarsen(coarse);
            const LevelSet& level = levels.current_level_set();
            EXPECT_LT(level.graph->node_count(), 150u);
            CombinatorialDynamicProgramming optimizer;
            optimizer.set_graph(level.graph), optimizer.set_label_set(level.label_set), optimizer.set_costs(level.costs);
            for (int trial = 0; trial < 5; ++trial) {
                // The coarse choice is carried down to the 200 faces and measured there with the
                // original costs. Both sums must agree, or optimizing a coarse level would pursue
                // a different goal.
                levels.reproject_solution(coarse, fine);
                EXPECT_NEAR(optimizer.objective(coarse), small.cost(fine), 1e-2);
                // Before the first random change, going up one level and down again must give back
                // the very same indices.
                if (!step && !trial) { EXPECT_EQ(fine, solution); }
                for (Id n = 0; n < coarse.size(); ++n)
                    if (random() % 4 == 0) coarse[n] = int32_t(random() % uint32_t(level.label_set->label_set_size(n)));
            }
        }
        levels.return_to_level_0();
        EXPECT_EQ(levels.current_level(), 0u);
    }
}

TEST(ViewSelection, IsTheSameOnAnyNumberOfCores) {
    constexpr uint32_t side = 60, faces = 2 * side * side;
    // No edges are needed here, since the problem serves merely as a source of costs; the graph
    // gets its own from the sheet.
    Problem problem = randomProblem(faces, 12, 5, {});
    tex::SparseTable costs(faces, 12);
    // Face 0 is skipped and so has no cost for any view.
    for (uint32_t f = 1; f < faces; ++f)
        for (uint64_t i = problem.first[f]; i < problem.first[f + 1]; ++i) costs.set_value(f, uint16_t(problem.labels[i]), problem.costs[i]);
    // Labels are stored in the graph, so each run builds a new one and cannot see the earlier
    // result. The costs are shared.
    auto select = [&] {
        tex::UniGraph graph(faces);
        for (auto [a, b] : sheetEdges(side)) graph.add_edge(a, b);
        tex::view_selection(costs, graph);
        std::vector<uint32_t> labels;
        for (uint32_t f = 0; f < faces; ++f) labels.push_back(graph.get_label(f));
        return labels;
    };
    auto many = select();
    EXPECT_EQ(many[0], 0u);  // no view sees it
    // Label 0 stands for no view. View 0 is among the candidates of other faces, yet none of them
    // may end with this label.
    EXPECT_EQ(std::count(many.begin(), many.end(), 0u), 1);
    // The limit holds until the end of the test, so just the second selection runs on one thread.
    tbb::global_control one(tbb::global_control::max_allowed_parallelism, 1);
    EXPECT_EQ(select(), many);
}
