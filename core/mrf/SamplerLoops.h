/*
 * Runs a sampler's loop bodies on one or several threads and gives them a list to append to
 * together. Each stretch of a loop seeds its own generator from where it begins, so threads share
 * no random state.
 */
#pragma once

#include "core/base/Parallel.h"
#include "core/mrf/TreeSampler.h"

#include <atomic>

namespace mrfkit {

template <class Body>
void TreeSampler::for_each(size_t count, uint32_t phaseSeed, Body&& body) const {
    auto stretch = [&](size_t begin, size_t end) {
        std::mt19937 random(phaseSeed + uint32_t(begin) + 1);
        for (size_t i = begin; i < end; ++i) body(i, random);
    };
    if (!count) return;
    if (deterministic) stretch(0, count);
    else parallelRanges(count, 256, stretch);
}

/// Room for a known number of entries that several threads append to.
template <class T>
class Appendable {
public:
    void reserve(size_t most) { if (entries_.size() < most) entries_.resize(most); }
    void clear() { size_ = 0; }
    // The atomic counter hands each thread a slot of its own. Nothing grows here, so `reserve`
    // must have made enough room, and entries may be read only after the appending threads have
    // been joined.
    void push_back(const T& entry) { entries_[size_.fetch_add(1, std::memory_order_relaxed)] = entry; }
    size_t size() const { return size_.load(std::memory_order_relaxed); }
    bool empty() const { return size() == 0; }
    const T& operator[](size_t i) const { return entries_[i]; }
    const T* begin() const { return entries_.data(); }
    const T* end() const { return entries_.data() + size(); }

private:
    std::vector<T> entries_;
    std::atomic<size_t> size_{0};
};

}
