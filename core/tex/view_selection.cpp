#include "core/tex/view_selection.h"

#include "core/base/Log.h"
#include "core/mrf/Solver.h"

#include <algorithm>
#include <stdexcept>

namespace tex {

void view_selection(const SparseTable& costs, UniGraph& graph, const Job& job) {
    if (costs.faces() != graph.num_nodes()) throw std::runtime_error("The data costs belong to another mesh");
    mrfkit::Problem problem;
    std::vector<SparseTable::Entry> views;
    for (size_t face = 0; face < costs.faces(); ++face) {
        auto column = costs.column(face);
        views.assign(column.begin(), column.end());
        auto byView = [](const auto& a, const auto& b) { return a.view < b.view; };
        if (!std::is_sorted(views.begin(), views.end(), byView)) std::sort(views.begin(), views.end(), byView);
        for (const auto& entry : views) problem.labels.push_back(entry.view + 1), problem.costs.push_back(entry.cost);
        if (views.empty()) problem.labels.push_back(0), problem.costs.push_back(0);
        problem.first.push_back(problem.labels.size());
        for (uint32_t other : graph.neighbours(face))
            if (face < other) problem.edges.push_back({uint32_t(face), other});
    }
    mrfkit::Labelling result = mrfkit::solve(problem, job);
    logFormat("\t%d forests, energy %.1f", result.forests, result.cost);
    for (size_t face = 0; face < costs.faces(); ++face) graph.set_label(face, UniGraph::Label(result.labels[face]));
}

}
