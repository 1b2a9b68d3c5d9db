#pragma once

#include "core/Fusion/GpuMat.h"
#include "core/meshing/ParticleFile.h"

#include <algorithm>
#include <atomic>
#include <span>

namespace capture {

/// The points of a recording: the newest take the place of the oldest when it is full.
/// One thread adds, any other may read what was added before.
class PointRing {
public:
    static constexpr int capacity = 1'500'000;

    PointRing() : points_(capacity) {}

    void add(std::span<const ParticleUniforms> points) {
        for (const ParticleUniforms& point : points) points_[size_t(next_)] = point, next_ = (next_ + 1) % capacity;
        count_ = std::min(count_ + int(points.size()), capacity);
    }
    void clear() { next_ = count_ = 0; }
    std::span<const ParticleUniforms> points() const { return {points_.data, size_t(count_)}; }

private:
    GpuMat<ParticleUniforms> points_;   // costs memory only where it is filled
    int next_ = 0;
    std::atomic<int> count_ = 0;
};

}
