#include "core/meshing/ParticleFile.h"

#include "core/base/Log.h"
#include "core/base/NumberText.h"
#include "core/base/TextLines.h"

#include <algorithm>
#include <cmath>
#include <vector>

namespace {
// Readers of point clouds expect the vertex properties in this order, and the camera to be there.
constexpr const char* vertexProperties = R"(property float x
property float y
property float z
property uchar red
property uchar green
property uchar blue
property float nx
property float ny
property float nz
property float curvature
)";
constexpr const char* cameraProperties[] = {
    "float view_px", "float view_py", "float view_pz", "float x_axisx", "float x_axisy", "float x_axisz", "float y_axisx",
    "float y_axisy", "float y_axisz", "float z_axisx", "float z_axisy", "float z_axisz", "float focal", "float scalex",
    "float scaley", "float centerx", "float centery", "int viewportx", "int viewporty", "float k1", "float k2"};
}

Result<void> SaveParticlesToPly(std::span<const ParticleUniforms> particles, int minConfidence, const std::string& path,
                                float maxDepth) {
    std::vector<const ParticleUniforms*> kept;
    for (const ParticleUniforms& particle : particles) {
        bool finite = std::all_of(particle.position, particle.position + 3, [](float x) { return std::isfinite(x); });
        if (particle.confidence >= float(minConfidence) && particle.depth <= maxDepth && finite) kept.push_back(&particle);
    }

    logLine(" Saving ... " + path);
    OutputFile file(path);
    file.write("ply\nformat ascii 1.0\nelement vertex " + std::to_string(kept.size()) + "\n" + vertexProperties +
               "element face 0\nelement camera 1\n");
    for (const char* property : cameraProperties) file.write("property " + std::string(property) + "\n");
    file.write("end_header\n");
    writeLines(file, kept.size(), [&](std::string& text, size_t begin, size_t end) {
        for (size_t i = begin; i < end; ++i) {
            const ParticleUniforms& particle = *kept[i];
            for (int axis = 0; axis < 3; ++axis) appendNumber(text, particle.position[axis]), text += ' ';
            for (int channel = 0; channel < 3; ++channel) {
                float color = std::clamp(255 * particle.color[channel], 0.0f, 255.0f);
                appendNumber(text, std::isfinite(color) ? (long long)(color) : 0LL);
                text += ' ';
            }
            for (int axis = 0; axis < 3; ++axis) appendNumber(text, std::isfinite(particle.normal[axis]) ? particle.normal[axis] : 0), text += ' ';
            text += "0\n";
        }
    });
    file.write("0 0 0 1 0 0 0 1 0 0 0 1 0 0 0 0 0 " + std::to_string(kept.size()) + " 1 0 0\n");
    auto written = file.commit();
    logLine(written ? " Done " : "[Error] " + written.reason());
    return written;
}
