/*
 * Stores each node's candidate labels and answers what a label or a pair of labels costs. LabelSet
 * keeps the lists end to end in one pool and gives each node the number of its list, so that equal
 * lists can share one. Potts, linear and quadratic costs are computed from the label values, while
 * tables look up a label's place with index_of and read the number stored there. Tables only point
 * to the LabelSet, which must outlive them and keep the lists they were sized by.
 */
#include "core/mrf/Costs.h"

#include <algorithm>
#include <cmath>
#include <string_view>

namespace mrfkit {

// Adding to pool_ may move it, so spans that labels() gave out earlier may become invalid.
void LabelSet::assign_labels(Id node, std::span<const int32_t> labels) {
    for (int32_t label : labels) max_label = std::max(max_label, label);
    max_label_set_size = std::max(max_label_set_size, int32_t(labels.size()));
    size_t hash = 0;
    if (share_) {
        hash = std::hash<std::string_view>()({reinterpret_cast<const char*>(labels.data()), labels.size_bytes()});
        // Different lists can have the same hash, so only equal elements make a match.
        for (auto [at, end] = known_.equal_range(hash); at != end; ++at) {
            const List& list = lists_[at->second];
            if (std::equal(labels.begin(), labels.end(), pool_.begin() + std::ptrdiff_t(list.first),
                           pool_.begin() + std::ptrdiff_t(list.first + list.size))) {
                list_[node] = at->second;
                return;
            }
        }
        known_.emplace(hash, uint32_t(lists_.size()));
    }
    // Equal neighbours count as not ascending too: 1, 3, 3 gives false, and index_of then searches
    // from the front.
    bool ascending = std::adjacent_find(labels.begin(), labels.end(), std::greater_equal<int32_t>()) == labels.end();
    list_[node] = uint32_t(lists_.size());
    lists_.push_back({pool_.size(), uint32_t(labels.size()), ascending});
    pool_.insert(pool_.end(), labels.begin(), labels.end());
}

int32_t LabelSet::index_of(Id node, int32_t label) const {
    auto own = labels(node);
    if (own.empty()) return -1;
    // lower_bound may stop at a greater label: in 1, 4, 9 a search for 5 stops at 9, so the result
    // is compared again and gives -1.
    auto at = lists_[list_[node]].ascending ? std::lower_bound(own.begin(), own.end(), label) : std::find(own.begin(), own.end(), label);
    return at != own.end() && *at == label ? int32_t(at - own.begin()) : -1;
}

float UnaryTable::get_unary(int32_t label) const {
    int32_t index = labels_->index_of(node_, label);
    return index < 0 ? 0 : costs[size_t(index)];
}

float PairwiseCosts::get_pairwise_enumerable(int32_t, int32_t) const {
    throw ModeNotSupportedException("These pairwise costs do not support enumerable costs");
}

float PairwisePotts::get_pairwise_enumerable(int32_t, int32_t) const {
    throw ModeNotSupportedException("PairwisePotts does not support enumerable costs");
}

bool PairwisePotts::eq(const PairwiseCosts& other) const {
    auto* same = dynamic_cast<const PairwisePotts*>(&other);
    return same && same->cost == cost;
}

bool PairwiseTruncatedLinear::eq(const PairwiseCosts& other) const {
    auto* same = dynamic_cast<const PairwiseTruncatedLinear*>(&other);
    return same && same->slope == slope && same->truncation == truncation;
}

float PairwiseTruncatedLinear::get_pairwise(int32_t first, int32_t second) const {
    return std::min(slope * float(std::abs(first - second)), truncation);
}

bool PairwiseTruncatedQuadratic::eq(const PairwiseCosts& other) const {
    auto* same = dynamic_cast<const PairwiseTruncatedQuadratic*>(&other);
    return same && same->slope == slope && same->truncation == truncation;
}

float PairwiseTruncatedQuadratic::get_pairwise(int32_t first, int32_t second) const {
    auto distance = float(first - second);
    // The square removes the sign: slope 2 and truncation 20 give 18 for labels 1 and 4, and 20
    // instead of 32 for 1 and 5.
    return std::min(slope * distance * distance, truncation);
}

PairwiseTable::PairwiseTable(Id first, Id second, const LabelSet& labels)
    : table(size_t(labels.label_set_size(first)) * size_t(labels.label_set_size(second))),
      first_(first), second_(second), labels_(&labels) {}

float PairwiseTable::get_pairwise(int32_t first, int32_t second) const {
    return get_pairwise_enumerable(std::max(labels_->index_of(first_, first), 0), std::max(labels_->index_of(second_, second), 0));
}

}
