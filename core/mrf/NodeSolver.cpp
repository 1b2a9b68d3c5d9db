/*
 * Finds, for one node of a forest, the cheapest of its labels for every label of its parent, as a
 * step of dynamic programming from the leaves to the roots. The exact types of the node's costs
 * select a solver. Each solver first sums what a label costs the node apart from its parent edge,
 * including the tables of its children, so these must be solved before it. It then adds the parent
 * edge, either by trying all pairs or by a faster sweep for costs with a cap. Argmin tables hold
 * positions in the node's label list, not labels. Each call overwrites the scratch buffers, so
 * threads can't share them.
 */
#include "core/mrf/NodeSolver.h"

#include <algorithm>
#include <limits>
#include <typeinfo>

namespace mrfkit {
namespace {
constexpr float unreachable = std::numeric_limits<float>::max();

// The smallest own cost; of equal ones the last.
struct Least {
    float cost = unreachable;
    // Stays like this if the list is empty or holds nothing but infinite costs.
    int32_t index = std::numeric_limits<int32_t>::max();
    explicit Least(const std::vector<float>& costs) {
        for (size_t j = 0; j < costs.size(); ++j)
            if (costs[j] <= cost) cost = costs[j], index = int32_t(j);
    }
};

void addUnary(const UnaryCosts& unary, std::span<const int32_t> own, float* costs) {
    // Only the exact type takes the shortcut, as a derived class could answer differently. The
    // copy needs one table entry for each own label, in the same order.
    if (auto* table = typeid(unary) == typeid(UnaryTable) ? static_cast<const UnaryTable*>(&unary) : nullptr) {
        std::copy(table->costs.begin(), table->costs.end(), costs);
        return;
    }
    for (size_t j = 0; j < own.size(); ++j)
        costs[j] = unary.supports_enumerable_costs() ? unary.get_unary_enumerable(int32_t(j)) : unary.get_unary(own[j]);
}

void addDependency(const DPNodeContext& context, const Incident& next, std::span<const int32_t> own, float* costs) {
    const PairwiseCosts* pairwise = context.costs.pairwise(next.edge);
    if (!pairwise) return;
    const Edge& edge = context.graph.edges[next.edge];
    int32_t index = context.current_solution[next.node], label = context.labels.label(next.node, index);
    if (typeid(*pairwise) == typeid(PairwisePotts)) {
        float cost = edge.weight * static_cast<const PairwisePotts*>(pairwise)->cost;
        for (size_t j = 0; j < own.size(); ++j) costs[j] += own[j] == label ? 0 : cost;
        return;
    }
    // A cost may depend on the order of its arguments, so the label of `edge.a` goes first.
    // Enumerable costs take positions in the label lists, the others the labels themselves.
    bool first = edge.a == context.node, enumerable = pairwise->supports_enumerable_costs();
    for (size_t j = 0; j < own.size(); ++j) {
        int32_t mine = enumerable ? int32_t(j) : own[j], other = enumerable ? index : label;
        costs[j] += edge.weight * (enumerable ? pairwise->get_pairwise_enumerable(first ? mine : other, first ? other : mine)
                                              : pairwise->get_pairwise(first ? mine : other, first ? other : mine));
    }
}

// What each label costs the node itself, its subtree and its neighbours outside the forest.
void ownCosts(const DPNodeContext& context, std::span<const int32_t> own, std::vector<float>& costs) {
    // The buffer may still hold the previous node's sums. The unary costs overwrite every entry,
    // so they must come before the parts that are added.
    costs.resize(own.size());
    addUnary(*context.costs.unary(context.node), own, costs.data());
    if (context.current_solution)
        for (const Incident& next : context.tree.dependencies(context.node)) addDependency(context, next, own, costs.data());
    for (Id child : context.tree.children(context.node)) {
        const float* values = context.value_tables[child];
        // A child's table has one entry for each label of its parent, which is this node, so entry
        // j belongs to own label j.
        for (size_t j = 0; j < own.size(); ++j) costs[j] += values[j];
    }
}

// A root has no parent label to answer for: its table lists its own totals, and entry j names
// label j itself.
void solveRoot(const DPNodeContext& context, const std::vector<float>& costs) {
    for (size_t j = 0; j < costs.size(); ++j) context.own_values[j] = costs[j], context.own_argmin[j] = int32_t(j);
}

}

/// Tries every pair of labels; right for any cost.
class GeneralDPNodeSolver final : public DPNodeSolver {
public:
    void optimize_node(const DPNodeContext& context, DPScratch& scratch) const override {
        auto own = context.labels.labels(context.node), parents = context.labels.labels(context.parent);
        std::vector<float>& costs = scratch.own_costs;
        ownCosts(context, own, costs);
        if (context.parent == context.node) return solveRoot(context, costs);
        Id edgeId = context.tree.parent_edge(context.node);
        const Edge& edge = context.graph.edges[edgeId];
        const PairwiseCosts* pairwise = context.costs.pairwise(edgeId);
        bool enumerable = pairwise && pairwise->supports_enumerable_costs(), parentFirst = edge.a == context.parent;
        // Takes parent labels times own labels steps. Of equally cheap labels the last wins, as in
        // `Least`. Without a pairwise cost every parent label gets the same answer.
        for (size_t i = 0; i < parents.size(); ++i) {
            float best = unreachable;
            int32_t argument = std::numeric_limits<int32_t>::max();
            for (size_t j = 0; j < own.size(); ++j) {
                int32_t p = enumerable ? int32_t(i) : parents[i], o = enumerable ? int32_t(j) : own[j];
                if (!parentFirst) std::swap(p, o);
                float cost = !pairwise ? 0 : enumerable ? pairwise->get_pairwise_enumerable(p, o) : pairwise->get_pairwise(p, o);
                float candidate = costs[j] + edge.weight * cost;
                if (candidate <= best) best = candidate, argument = int32_t(j);
            }
            context.own_values[i] = best, context.own_argmin[i] = argument;
        }
    }
};

/// How own costs spread along the labels before the truncation caps them. `index_map` tells whose cost arrived.
template <class Costs>
struct PairwiseCostsEnvelope;

// Differing labels cost the cap at once: nothing spreads.
template <>
struct PairwiseCostsEnvelope<PairwisePotts> {
    static float truncation_cost(const PairwisePotts& costs) { return costs.cost; }
    static void compute_envelope(const PairwisePotts&, float, std::span<const int32_t>, DPScratch&) {}
};
using PairwisePottsEnvelope = PairwiseCostsEnvelope<PairwisePotts>;

template <>
struct PairwiseCostsEnvelope<PairwiseTruncatedLinear> {
    static float truncation_cost(const PairwiseTruncatedLinear& costs) { return costs.truncation; }
    // Two sweeps over the merged axis carry each cost to its neighbours, first upwards, then
    // downwards, and the index of its source with it. With slope 1, own labels 0 and 5 costing 1
    // each and a parent label 3, the upward sweep gives 3 the cost 1 + 3 = 4 from label 0; the
    // downward one improves it to 1 + 2 = 3 from label 5.
    static void compute_envelope(const PairwiseTruncatedLinear& costs, float weight, std::span<const int32_t>, DPScratch& s) {
        float slope = weight * costs.slope;
        auto pass = [&](size_t from, size_t to) {
            float candidate = s.merged_values[from] + slope * float(std::abs(s.merged_labels[to] - s.merged_labels[from]));
            if (candidate < s.merged_values[to]) s.merged_values[to] = candidate, s.index_map[to] = s.index_map[from];
        };
        for (size_t k = 1; k < s.merged_labels.size(); ++k) pass(k - 1, k);
        for (size_t k = s.merged_labels.size(); k-- > 1;) pass(k, k - 1);
    }
};
using PairwiseTruncatedLinearEnvelope = PairwiseCostsEnvelope<PairwiseTruncatedLinear>;

// The lower envelope of one parabola for each own label.
template <>
struct PairwiseCostsEnvelope<PairwiseTruncatedQuadratic> {
    static float truncation_cost(const PairwiseTruncatedQuadratic& costs) { return costs.truncation; }
    // `parabolas` is a stack of the own labels that are cheapest somewhere, and entry k rules from
    // `boundaries[k]` to `boundaries[k + 1]`. Own labels must differ, or the crossing below
    // divides by zero.
    static void compute_envelope(const PairwiseTruncatedQuadratic& costs, float weight, std::span<const int32_t> own, DPScratch& s) {
        float a = weight * costs.slope;
        s.parabolas.assign(own.size(), 0);
        s.boundaries.assign(own.size() + 1, unreachable);
        s.boundaries[0] = -unreachable;
        size_t k = 0;
        auto height = [&](size_t q) { return s.own_costs[q] + a * float(own[q]) * float(own[q]); };
        for (size_t q = 1; q < own.size() && a > 0; ++q) {
            float crossing;
            for (;; --k) {
                auto p = size_t(s.parabolas[k]);
                // Where parabola q becomes cheaper than p. With a = 1 and labels 0 and 4 costing 1
                // and 9, the heights are 1 and 25, so they cross at 24 / 8 = 3, where both cost
                // 10.
                crossing = (height(q) - height(p)) / (2 * a * float(own[q]) - 2 * a * float(own[p]));
                // If q takes over before p's own stretch begins, p is nowhere the cheapest and
                // leaves the stack. The bottom entry has no predecessor to fall back on, so the
                // search ends there.
                if (!k || crossing >= s.boundaries[k]) break;
            }
            s.parabolas[++k] = int32_t(q);
            s.boundaries[k] = crossing;
            s.boundaries[k + 1] = unreachable;
        }
        // With a = 0 all parabolas are flat and never cross, so the cheapest own label serves the
        // whole axis.
        if (!(a > 0)) s.parabolas[0] = Least(s.own_costs).index;
        k = 0;
        // Labels ascend, so k only moves forward and the whole scan stays linear.
        for (size_t i = 0; i < s.merged_labels.size(); ++i) {
            while (s.boundaries[k + 1] < float(s.merged_labels[i])) ++k;
            auto distance = float(s.merged_labels[i] - own[size_t(s.parabolas[k])]);
            s.merged_values[i] = s.own_costs[size_t(s.parabolas[k])] + a * distance * distance;
            s.index_map[i] = s.parabolas[k];
        }
    }
};
using PairwiseTruncatedQuadraticEnvelope = PairwiseCostsEnvelope<PairwiseTruncatedQuadratic>;

/// For costs that grow with the labels' distance up to a cap: linear in the number of labels.
/// Both label lists must ascend.
template <class Costs>
class SubmodularDPNodeSolver final : public DPNodeSolver {
public:
    void optimize_node(const DPNodeContext& context, DPScratch& s) const override {
        using Envelope = PairwiseCostsEnvelope<Costs>;
        auto own = context.labels.labels(context.node), parents = context.labels.labels(context.parent);
        ownCosts(context, own, s.own_costs);
        if (context.parent == context.node) return solveRoot(context, s.own_costs);
        Id edge = context.tree.parent_edge(context.node);
        const auto& costs = static_cast<const Costs&>(*context.costs.pairwise(edge));
        float weight = context.graph.edges[edge].weight;
        Least least(s.own_costs);
        // The cheapest own label never costs more than this, whatever the parent's label, because
        // the edge adds at most its truncation. With Potts costs, own costs 4, 2, 2.5 and an edge
        // cost of 1, the cap is 3: the same labels at the parent get 3, 2, 2.5 from own labels 1,
        // 1, 2.
        float cap = least.cost + weight * Envelope::truncation_cost(costs);
        auto send = [&](size_t parentLabel, float value, int32_t index) {
            context.own_values[parentLabel] = std::min(cap, value);
            context.own_argmin[parentLabel] = value < cap ? index : least.index;
        };
        if constexpr (std::is_same_v<Costs, PairwisePotts>) {
            if (own.data() == parents.data()) {  // shared lists are common among neighbours
                for (size_t i = 0; i < own.size(); ++i) send(i, s.own_costs[i], int32_t(i));
                return;
            }
            for (size_t i = 0, j = 0; i < parents.size(); ++i) {
                while (j < own.size() && own[j] < parents[i]) ++j;
                bool same = j < own.size() && own[j] == parents[i];
                // Without a match j may be one past the end. It isn't stored, because an
                // unreachable value loses to any finite cap.
                send(i, same ? s.own_costs[j] : unreachable, int32_t(j));
            }
        } else {
            merge(own, parents, s);
            Envelope::compute_envelope(costs, weight, own, s);
            // The merged axis contains every parent label in ascending order, so the inner search
            // finds each one without starting over.
            for (size_t i = 0, k = 0; i < parents.size(); ++i) {
                while (s.merged_labels[k] != parents[i]) ++k;
                send(i, s.merged_values[k], s.index_map[k]);
            }
        }
    }

private:
    // Both nodes' labels on one ascending axis, with the own costs where they belong.
    static void merge(std::span<const int32_t> own, std::span<const int32_t> parents, DPScratch& s) {
        s.merged_labels.clear(), s.merged_values.clear(), s.index_map.clear();
        for (size_t i = 0, j = 0; i < parents.size() || j < own.size();) {
            // On a tie the own label goes first and the parent's index moves on with it, so a
            // shared label appears once, with its cost. Own labels 2, 5 and parent labels 2, 4
            // give the axis 2, 4, 5 with indices 0, -1, 1.
            bool mine = j < own.size() && (i == parents.size() || own[j] <= parents[i]);
            int32_t label = mine ? own[j] : parents[i];
            s.merged_labels.push_back(label);
            s.merged_values.push_back(mine ? s.own_costs[j] : unreachable);
            s.index_map.push_back(mine ? int32_t(j) : -1);
            i += i < parents.size() && parents[i] == label;
            j += mine;
        }
    }
};

const DPNodeSolver& make_node_solver(const DPNodeContext& context) {
    // The solvers have no state of their own, so all threads can share these instances.
    static const GeneralDPNodeSolver general;
    static const SubmodularDPNodeSolver<PairwisePotts> potts;
    static const SubmodularDPNodeSolver<PairwiseTruncatedLinear> linear;
    static const SubmodularDPNodeSolver<PairwiseTruncatedQuadratic> quadratic;
    const UnaryCosts* unary = context.costs.unary(context.node);
    if (!unary) throw std::invalid_argument("A node has no unary costs");
    const PairwiseCosts* pairwise = context.costs.pairwise(context.tree.parent_edge(context.node));
    // The faster solvers dereference the pairwise cost and cast it to one exact type, so a missing
    // cost or another type must end up with the general one.
    if (!pairwise || typeid(*unary) != typeid(UnaryTable)) return general;
    if (typeid(*pairwise) == typeid(PairwisePotts)) return potts;
    if (typeid(*pairwise) == typeid(PairwiseTruncatedLinear)) return linear;
    if (typeid(*pairwise) == typeid(PairwiseTruncatedQuadratic)) return quadratic;
    return general;
}

void solve_node(const DPNodeContext& context, DPScratch& scratch) { make_node_solver(context).optimize_node(context, scratch); }

}
