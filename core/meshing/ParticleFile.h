#pragma once

#include "core/base/Result.h"

#include <span>
#include <string>

/// One accumulated point of the live view, laid out as its GPU buffer.
struct ParticleUniforms {
    float position[4];  ///< x, y, z in the world, metres
    float color[4];     ///< red, green, blue from 0 to 1
    float normal[4];
    float confidence;   ///< of the depth sample: 0, 1 or 2
    float depth;        ///< of the sample, metres
    float padding[2];
};
static_assert(sizeof(ParticleUniforms) == 64);

/// Writes the particles of at least that confidence and at most that depth as a PLY point cloud with colours and normals.
Result<void> SaveParticlesToPly(std::span<const ParticleUniforms> particles, int minConfidence, const std::string& path,
                                float maxDepth);
