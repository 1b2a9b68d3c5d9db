#pragma once

#include "core/Fusion/GpuMat.h"
#include "core/meshing/ParticleFile.h"

#include <algorithm>
#include <atomic>
#include <span>
#include <vector>

namespace capture {

/// The points of a recording: the newest take the place of the oldest when it is full.
/// One thread adds, any other may read what was added before.
class PointRing {
public:
    static constexpr int capacity = 1'500'000;
    static constexpr size_t part = 1 << 14;   ///< points whose changes are counted together

    PointRing() : points_(capacity), changes_(size_t(capacity) / part + 1) {}

    void add(std::span<const ParticleUniforms> points) {
        for (const ParticleUniforms& point : points) points_[size_t(next_)] = point, ++changes_[size_t(next_) / part], next_ = (next_ + 1) % capacity;
        count_ = std::min(count_ + int(points.size()), capacity);
    }
    void clear() {
        next_ = count_ = 0;
        for (uint64_t& changes : changes_) ++changes;
    }
    /// Counts up when the points from `number` · part on change. For the thread that adds.
    uint64_t changes(size_t number) const { return changes_[number]; }
    std::span<const ParticleUniforms> points() const { return {points_.data, size_t(count_)}; }

private:
    GpuMat<ParticleUniforms> points_;   // costs memory only where it is filled
    std::vector<uint64_t> changes_;
    int next_ = 0;
    std::atomic<int> count_ = 0;
};

}
