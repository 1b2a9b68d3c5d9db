#pragma once

#include "core/base/Job.h"
#include "core/tex/sparse_table.h"
#include "core/tex/uni_graph.h"

namespace tex {

/// Labels every node of `graph` with the view that textures its face: cheap views, and few seams between them.
/// A face without any cost gets label 0. Throws std::runtime_error when no solution can be found.
void view_selection(const SparseTable& costs, UniGraph& graph, const Job& job = {});

}
