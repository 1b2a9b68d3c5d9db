/*
 * Chooses how many photographs to texture from and how far to shrink them, so that the estimated
 * memory stays within a budget and the estimated texture side within a limit.
 * generate_texture_views measures the mesh, hands its counts to estimate_texturing_params and
 * builds a view from every step-th frame at the scale it gets back. It looks at the first frame,
 * so there must be one, and it lets the exception of a failed estimate pass to the caller.
 */
#include "core/base/Log.h"
#include "core/base/OutputFile.h"
#include "core/tex/texture_view.h"

#include <algorithm>
#include <cmath>
#include <stdexcept>

namespace tex {
namespace {

// Only 8-bit photographs can end in a JPEG texture.
bool isTiff(const std::string& path) {
    auto file = MappedFile::open(path);
    return file && (file->text().starts_with(std::string_view("II*\0", 4)) || file->text().starts_with(std::string_view("MM\0*", 4)));
}

// From at most some 2000 faces.
float averageEdgeLength(const zol::TriangleMesh& mesh) {
    constexpr size_t samples = 2000, fewestFaces = 201;
    constexpr float otherwise = 0.005f;  // metres
    if (mesh.num_faces() < fewestFaces) return otherwise;
    float sum = 0, count = 0;
    // The integer stride spreads the samples over the whole mesh: 10000 faces give a stride of 5
    // and 2000 samples, while below 4000 faces the stride is 1.
    for (size_t f = 0; f < mesh.num_faces(); f += std::max<size_t>(mesh.num_faces() / samples, 1)) {
        float length = (mesh.corner(f, 1) - mesh.corner(f, 0)).norm();
        if (length > 1e-7f) sum += length, ++count;
    }
    return count > 1 ? sum / count : otherwise;
}

}

TexturingEstimate estimate_texturing_params(const TexturingParams& params) {
    const float edge = params.avg_edge_length;
    const double faces = double(params.num_faces), images = double(params.num_imgs);
    const double budget = params.is_phone ? 2100 : 3600;
    const int largestTexture = params.is_phone ? 10240 : 16384;

    // Few photographs start at full size: 20 give 0.92, which becomes 1. 100 give 0.6, and from
    // 125 on the start is 0.5.
    float scale = float(1 - std::min(0.004 * images, 0.5));
    if (scale > 0.9) scale = 1;
    int step = params.num_imgs <= 450 ? 1 : params.num_imgs <= 800 ? 2 : 3;
    int solverRounds = 5;
    const float area = float(faces * (edge * edge) * 0.5);
    const float baseline = float(0.00013 * double(params.num_vertices)) + 330.f + float(0.00014 * faces);

    for (int i = 0; i < 50; ++i) {
        // For a million faces the part after the baseline is 737.9 at step 1 with 5 rounds, and
        // 660.6 at step 2 with 4 rounds.
        double solver = baseline + float(faces * 0.0005f - faces * 0.00001784f * (step - 1) + faces * 0.00005948f * (solverRounds - 1));
        float pixelsPerMetre = (1440 * scale) * (1440 * scale);
        float used = pixelsPerMetre * area;
        float wasted = float(pixelsPerMetre * 0.015) * float(12 * images + 0.15 * images / edge);
        double texture = baseline + (float(used * 0.00002) + float(wasted * 0.000015));
        float side = std::sqrt(used + wasted);
        double total = std::max(texture, solver);
        logFormat(" [est] Iteration %5i  step %i  scale %4.2f  texture %6i px  MRF %6.1f  atlas %6.1f  of %6.1f MB", i, step,
                  scale, int(side), solver, texture, budget);
        if (side > float(largestTexture)) {
            scale = std::max(scale - 0.05f, 0.05f);
        } else if (total < budget) {
            return {step, scale};
        } else {
            // Both estimates can exceed the budget in one iteration, and then both remedies apply.
            // The step grows in even iterations only, which leaves the odd ones to the scale.
            if (solver > budget && i % 2 == 0) step = std::min(step + 1, 4), solverRounds = std::max(solverRounds - 1, 1);
            if (texture > budget) scale = std::max(scale - 0.05f, 0.05f);
        }
    }
    throw std::invalid_argument("The mesh has too many faces to texture within the memory; simplify it first");
}

std::vector<TextureView> generate_texture_views(const zol::TriangleMesh& mesh, const LoadedFrames& frames, bool is_phone,
                                                const Settings& settings, const Job& job) {
    if (isTiff(frames.front().imagePath)) throw std::runtime_error("tiff not supported");
    auto [step, scale] = estimate_texturing_params({averageEdgeLength(mesh), is_phone, mesh.num_faces(), mesh.vertices.size(), frames.size()});
    // True depth overrides the estimate: at least every second frame is skipped, and those kept
    // stay at full size.
    if (settings.true_depth) step = std::max(step, 2), scale = 1;
    logFormat(" Using step size %i , image scale: %5.2f", step, scale);
    std::vector<TextureView> views;
    for (size_t i = 0; i < frames.size(); i += size_t(step)) views.emplace_back(frames[i], scale);
    constexpr float usual = 0.5f;   // of rooms, whose photographs overlap widely
    // The margin keeps a scale of about 0.5 from counting as reduced through rounding.
    if (!settings.true_depth && (step > 1 || scale < usual - 0.01f))
        job.note("Colored from " + (step > 1 ? std::to_string(views.size()) + " of " + std::to_string(frames.size()) : "all") + " photographs, at " +
                 std::to_string(std::lround(100 * scale)) + "% of their size, as the scan is large; rooms scanned one by one and joined in a project stay sharp");
    return views;
}

}
