#include "core/meshing/ParticleFile.h"

#include "core/base/Log.h"
#include "core/base/NumberText.h"
#include "core/geometry/PlyText.h"

#include <algorithm>
#include <cmath>
#include <vector>

Result<void> SaveParticlesToPly(std::span<const ParticleUniforms> particles, int minConfidence, const std::string& path,
                                float maxDepth) {
    std::vector<const ParticleUniforms*> kept;
    for (const ParticleUniforms& particle : particles) {
        bool finite = std::all_of(particle.position, particle.position + 3, [](float x) { return std::isfinite(x); });
        if (particle.confidence >= float(minConfidence) && particle.depth <= maxDepth && finite) kept.push_back(&particle);
    }

    logLine(" Saving ... " + path);
    auto written = writePlyText(path, kept.size(), [&](std::string& text, size_t i) {
        const ParticleUniforms& particle = *kept[i];
        for (int axis = 0; axis < 3; ++axis) appendNumber(text, particle.position[axis]), text += ' ';
        for (int channel = 0; channel < 3; ++channel) {
            float color = std::clamp(255 * particle.color[channel], 0.0f, 255.0f);
            appendNumber(text, std::isfinite(color) ? (long long)(color) : 0LL);
            text += ' ';
        }
        for (int axis = 0; axis < 3; ++axis) appendNumber(text, std::isfinite(particle.normal[axis]) ? particle.normal[axis] : 0), text += ' ';
        text += "0\n";
    });
    logLine(written ? " Done " : "[Error] " + written.reason());
    return written;
}
