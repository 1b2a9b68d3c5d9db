#pragma once

#include "core/mrf/Graph.h"

#include <memory>
#include <stdexcept>
#include <unordered_map>

namespace mrfkit {

/// The candidate labels of every node. A labelling names each node's label by its index in that list.
class LabelSet {
public:
    /// With `shareLists` equal lists are stored once.
    explicit LabelSet(Id nodes, bool shareLists = false) : list_(nodes, 0), lists_(1), share_(shareLists) {}

    /// Not to be called by several threads at once.
    void assign_labels(Id node, std::span<const int32_t> labels);

    std::span<const int32_t> labels(Id node) const {  ///< empty beyond the node count
        if (node >= list_.size()) return {};
        const List& list = lists_[list_[node]];
        return {pool_.data() + list.first, list.size};
    }
    int32_t label_set_size(Id node) const { return int32_t(labels(node).size()); }
    int32_t label(Id node, int32_t index) const { return node < list_.size() ? labels(node)[size_t(index)] : 0; }
    /// Where `label` stands in the node's list, or -1.
    int32_t index_of(Id node, int32_t label) const;

    int32_t max_label = 0, max_label_set_size = 0;

private:
    struct List {
        size_t first = 0;
        uint32_t size = 0;
        bool ascending = true;
    };
    std::vector<uint32_t> list_;  // per node
    std::vector<List> lists_;     // the first one is empty
    std::vector<int32_t> pool_;
    std::unordered_multimap<size_t, uint32_t> known_;
    bool share_;
};

struct ModeNotSupportedException : std::logic_error {
    using std::logic_error::logic_error;
};

/// What each label costs one node.
class UnaryCosts {
public:
    virtual ~UnaryCosts() = default;
    virtual bool supports_enumerable_costs() const = 0;
    virtual float get_unary(int32_t label) const = 0;
    virtual float get_unary_enumerable(int32_t index) const = 0;
};

class UnaryTable final : public UnaryCosts {
public:
    /// All costs are 0 until the owner writes them.
    UnaryTable(Id node, const LabelSet& labels)
        : costs(size_t(labels.label_set_size(node))), node_(node), labels_(&labels) {}
    bool supports_enumerable_costs() const override { return true; }
    float get_unary(int32_t label) const override;  ///< 0 for a label that isn't in the list
    float get_unary_enumerable(int32_t index) const override { return costs[size_t(index)]; }

    std::vector<float> costs;  ///< in the order of the node's labels

private:
    Id node_;
    const LabelSet* labels_;
};

/// What an edge costs for the labels of its first and its second end.
class PairwiseCosts {
public:
    virtual ~PairwiseCosts() = default;
    virtual std::unique_ptr<PairwiseCosts> copy() const = 0;
    virtual bool supports_enumerable_costs() const { return false; }
    /// The same function with the same parameters?
    virtual bool eq(const PairwiseCosts& other) const = 0;
    virtual float get_pairwise(int32_t first, int32_t second) const = 0;
    /// By label indices; throws ModeNotSupportedException where costs go by label only.
    virtual float get_pairwise_enumerable(int32_t first, int32_t second) const;
};

/// `cost` for different labels.
class PairwisePotts final : public PairwiseCosts {
public:
    explicit PairwisePotts(float cost) : cost(cost) {}
    std::unique_ptr<PairwiseCosts> copy() const override { return std::make_unique<PairwisePotts>(*this); }
    bool eq(const PairwiseCosts& other) const override;
    float get_pairwise(int32_t first, int32_t second) const override { return first == second ? 0 : cost; }
    float get_pairwise_enumerable(int32_t, int32_t) const override;
    float cost;
};

/// `slope` times the labels' distance, at most `truncation`.
class PairwiseTruncatedLinear final : public PairwiseCosts {
public:
    PairwiseTruncatedLinear(float slope, float truncation) : slope(slope), truncation(truncation) {}
    std::unique_ptr<PairwiseCosts> copy() const override { return std::make_unique<PairwiseTruncatedLinear>(*this); }
    bool eq(const PairwiseCosts& other) const override;
    float get_pairwise(int32_t first, int32_t second) const override;
    float slope, truncation;
};

/// `slope` times the square of the labels' distance, at most `truncation`.
class PairwiseTruncatedQuadratic final : public PairwiseCosts {
public:
    PairwiseTruncatedQuadratic(float slope, float truncation) : slope(slope), truncation(truncation) {}
    std::unique_ptr<PairwiseCosts> copy() const override { return std::make_unique<PairwiseTruncatedQuadratic>(*this); }
    bool eq(const PairwiseCosts& other) const override;
    float get_pairwise(int32_t first, int32_t second) const override;
    float slope, truncation;
};

/// A cost for every pair of labels of two nodes, row by row of the first node's labels.
class PairwiseTable final : public PairwiseCosts {
public:
    PairwiseTable(Id first, Id second, const LabelSet& labels);
    std::unique_ptr<PairwiseCosts> copy() const override { return std::make_unique<PairwiseTable>(*this); }
    bool supports_enumerable_costs() const override { return true; }
    bool eq(const PairwiseCosts&) const override { return false; }
    /// A label that isn't in its list counts as the list's first.
    float get_pairwise(int32_t first, int32_t second) const override;
    float get_pairwise_enumerable(int32_t first, int32_t second) const override { return table[place(first, second)]; }
    size_t place(int32_t first, int32_t second) const {
        return size_t(first) * size_t(labels_->label_set_size(second_)) + size_t(second);
    }

    std::vector<float> table;

private:
    Id first_, second_;
    const LabelSet* labels_;
};

/// The costs of one problem; it owns none of them.
class CostBundle {
public:
    explicit CostBundle(const Graph& graph) : unary_(graph.node_count()), pairwise_(graph.edges.size()) {}
    const UnaryCosts* unary(Id node) const { return node < unary_.size() ? unary_[node] : nullptr; }
    const PairwiseCosts* pairwise(Id edge) const { return edge < pairwise_.size() ? pairwise_[edge] : nullptr; }
    void set_unary(Id node, const UnaryCosts& costs) { if (node < unary_.size()) unary_[node] = &costs; }
    void set_pairwise(Id edge, const PairwiseCosts& costs) { if (edge < pairwise_.size()) pairwise_[edge] = &costs; }

private:
    std::vector<const UnaryCosts*> unary_;
    std::vector<const PairwiseCosts*> pairwise_;
};

}
