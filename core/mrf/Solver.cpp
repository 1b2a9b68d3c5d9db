/*
 * Searches for a cheap labelling by solving one random forest after another exactly, while nodes
 * outside the forest keep their labels. The problem becomes a graph with a cost table for each
 * node and a cost of 1 for each edge whose ends differ. Forests grow in the background and are
 * taken in the order they were started; now and then a multilevel pass moves whole patches.
 * Inside, a solution holds label indices, which become labels only at the end, when the cost is
 * also computed afresh.
 */
#include "core/mrf/Solver.h"

#include "core/mrf/LockFreeTreeSampler.h"
#include "core/mrf/Multilevel.h"
#include "core/mrf/TreeOptimizer.h"

#include <algorithm>
#include <cmath>
#include <deque>
#include <future>
#include <random>

namespace mrfkit {
namespace {

std::unique_ptr<Tree> randomForest(Graph& graph, bool acyclic, bool dependencies, uint32_t seed) {
    auto sampler = make_tree_sampler(TreeSamplerKind::lock_free, acyclic, graph, true, seed);
    std::vector<Id> roots;
    // One root for every 512 nodes, but at least one: 10,000 nodes get 19.
    sampler->draw_roots(std::max<Id>(graph.node_count() / 512, 1), roots);
    return sampler->sample_forest(roots, dependencies, true);
}

/// The random forests of one run. They don't depend on the labelling, so the next ones grow on other
/// cores while one is being solved.
class Forests {
public:
    static constexpr int free = 4;  ///< so many reach every node; solving one may raise the cost, but gets far at first

    // Bigger graphs keep fewer forests in memory: a million nodes allow 3 ahead, four million or
    // more just 1.
    explicit Forests(Graph& graph) : graph_(graph), ahead_(std::clamp<size_t>(4'000'000 / (graph.node_count() + 1), 1, 4)) {
        Color colours(graph, true);  // before several threads need it
    }
    std::unique_ptr<Tree> next() {
        // Starts one more than `ahead_`, since the front one is taken right below. The first
        // forest has no dependencies because no labelling exists yet; `solve` must pass `improve`
        // the same choice.
        while (growing_.size() <= ahead_) {
            growing_.push_back(std::async(std::launch::async, randomForest, std::ref(graph_), started_ >= free, started_ > 0, uint32_t(seeds_())));
            ++started_;
        }
        auto forest = growing_.front().get();
        growing_.pop_front();
        return forest;
    }

private:
    Graph& graph_;
    size_t ahead_;
    int started_ = 0;
    std::mt19937 seeds_{0x20b7e94b};
    // Futures of std::async wait when destroyed, so no forest is still growing on the graph once
    // this object is gone.
    std::deque<std::future<std::unique_ptr<Tree>>> growing_;
};

class Run {
public:
    // Members are initialized in the order of their declaration, so `graph` exists when
    // `buildGraph` fills it, and it has all its edges before `costs` is built on it.
    Run(const Problem& problem)
        : graph(problem.nodes()), labels(problem.nodes(), true), potts(1), costs(buildGraph(problem)) {
        unaries.reserve(problem.nodes());
        for (Id n = 0; n < problem.nodes(); ++n) {
            uint64_t begin = problem.first[n], end = problem.first[n + 1];
            if (begin == end) throw std::domain_error("A node has no candidate label");
            labels.assign_labels(n, {&problem.labels[begin], end - begin});
            unaries.emplace_back(n, labels).costs.assign(&problem.costs[begin], &problem.costs[begin] + (end - begin));
        }
        for (Id n = 0; n < problem.nodes(); ++n) costs.set_unary(n, unaries[n]);
        for (Id e = 0; e < graph.edges.size(); ++e) costs.set_pairwise(e, potts);
    }

    Labelling solve(const Job& job, const SolverOptions& options);

private:
    const Graph& buildGraph(const Problem& problem) {
        for (auto [a, b] : problem.edges) graph.add_edge(std::min(a, b), std::max(a, b), 1);
        graph.update_components();
        return graph;
    }

    static double improve(CombinatorialDynamicProgramming& optimizer, const LevelSet& level, const Tree& forest, bool dependencies,
                          std::vector<int32_t>& solution) {
        optimizer.set_graph(level.graph);
        optimizer.set_label_set(level.label_set);
        optimizer.set_costs(level.costs);
        optimizer.set_tree(&forest);
        // The same vector supplies the fixed labels of neighbours outside the forest and receives
        // the new solution.
        if (dependencies) optimizer.set_current_solution(solution);
        return optimizer.optimize(solution);
    }

    void multilevel(Multilevel& levels, std::vector<int32_t>& solution);

    Graph graph;
    LabelSet labels;
    PairwisePotts potts;
    CostBundle costs;
    std::vector<UnaryTable> unaries;
};

// Lets whole patches change their label, and patches of patches.
void Run::multilevel(Multilevel& levels, std::vector<int32_t>& solution) {
    std::vector<int32_t> coarse = solution;
    CombinatorialDynamicProgramming optimizer;
    for (Id before = graph.node_count();;) {
        coarse = levels.coarsen(coarse);
        const LevelSet& level = levels.current_level_set();
        Id nodes = level.graph->node_count();
        for (uint32_t forest = 0; forest < 3 && nodes > 1; ++forest)
            improve(optimizer, level, *randomForest(*level.graph, true, true, forest), true, coarse);
        // Ends when a level shrank by less than a tenth: from 1000 nodes, 900 go on and 901 stop.
        if (nodes < 2 || nodes > before * 9 / 10) break;
        before = nodes;
    }
    levels.reproject_solution(coarse, solution);
    levels.return_to_level_0();
}

Labelling Run::solve(const Job& job, const SolverOptions& options) {
    GroupSameLabel criterion;
    Multilevel levels(graph, labels, costs, criterion);
    // Stays valid while levels come and go, because a deque doesn't move its first element when
    // others are added or removed at the end.
    const LevelSet& whole = levels.current_level_set();
    std::vector<int32_t> solution(graph.node_count(), 0), best;
    Labelling result;
    std::vector<double> history;
    constexpr int free = Forests::free;
    Forests forests(graph);
    CombinatorialDynamicProgramming optimizer;
    for (int forest = 0; forest < options.mostForests && !job.cancelled(); ++forest) {
        double now = improve(optimizer, whole, *forests.next(), forest > 0, solution);
        if (forest < free) {
            // The first forests may make things worse, so the best labelling is kept aside and
            // becomes the starting point for the later ones.
            if (forest == 0 || now < result.cost) best = solution, result.cost = now;
            if (forest == free - 1) solution = best;
        } else {
            result.cost = now;
        }
        history.push_back(result.cost);
        ++result.forests;
        job.report(1 - std::exp(-float(result.forests) / 8));   // nobody knows how many it will take
        size_t n = history.size();
        // Compares costs six forests apart, and at the earliest those of forests 4 and 10, so the
        // first four never count. A cost of 5000 must have dropped by at least 5 to go on.
        if (forest >= free + 6 && history[n - 7] - history[n - 1] < 0.001 * history[n - 7]) break;
        // Runs after forests 3, 9, 15 and so on, counted from 0.
        if (options.multilevel && forest >= free - 1 && (forest - free + 1) % 6 == 0) multilevel(levels, solution);
    }
    // A run that ended early never reached the step that restores the best labelling. If no forest
    // was solved at all, each node keeps its first label.
    if (best.size() && result.forests < free) solution = best;
    result.labels.resize(solution.size());
    for (Id n = 0; n < solution.size(); ++n) result.labels[n] = labels.label(n, solution[n]);
    return result;
}

}

Labelling solve(const Problem& problem, const Job& job, const SolverOptions& options) {
    if (!problem.nodes()) return {};
    Labelling result = Run(problem).solve(job, options);
    // A multilevel pass may have changed the labelling since the last cost was noted.
    result.cost = cost(problem, result.labels);
    return result;
}

// Takes labels, not indices. Each must be among its node's candidates, and these must ascend for
// the binary search.
double cost(const Problem& problem, const std::vector<int32_t>& labels) {
    double sum = 0;
    for (size_t n = 0; n < problem.nodes(); ++n) {
        auto begin = problem.labels.begin() + std::ptrdiff_t(problem.first[n]), end = problem.labels.begin() + std::ptrdiff_t(problem.first[n + 1]);
        sum += double(problem.costs[size_t(std::lower_bound(begin, end, labels[n]) - problem.labels.begin())]);
    }
    for (auto [a, b] : problem.edges) sum += labels[a] != labels[b];
    return sum;
}

}
