#include "app/refine/Simplify.h"

#include "app/storage/AppSettings.h"
#include "core/geometry/SimpleObjMesh.h"
#include "core/meshing/SimplifyFiles.h"

#include <algorithm>

std::span<const Simplifier> simplifiers() {
    static constexpr Simplifier all[] = {
        {SimplifyMethod::Fast, "fast", SimplifyMeshFile},
        {SimplifyMethod::Combo, "combo", SimplifyMeshFileCombo},
        {SimplifyMethod::Quality, "quality", SimplifyMeshFileVCG},
        {SimplifyMethod::Shape, "shape", EqualizeMeshFaces},
        {SimplifyMethod::Quadric, "quadric", SimplifyMeshFileOpenMesh},
        {SimplifyMethod::Chunks, "chunks", SimplifyMeshFileChunks},
    };
    return all;
}

SaveAnchorReturnInfo simplifyMesh(SimplifyMethod method, const std::string& input, const std::string& output, float fraction, const Job& job) {
    if (method == SimplifyMethod::Automatic) {
        const int64_t vertices = uint32_t(ReadObjInfo(input.c_str()));
        if (vertices >= AppSettings::maxProcessableMeshSize()) {
            job.fail("This Scan is too large to simplify.");
            return {};
        }
        if (vertices < 350'000) method = SimplifyMethod::Quality;
        else if (vertices >= AppSettings::maxComboSimplifyFaces()) method = SimplifyMethod::Chunks;
        else method = fraction < 0.6f ? SimplifyMethod::Combo : SimplifyMethod::Fast;
    }
    const auto all = simplifiers();
    const auto found = std::find_if(all.begin(), all.end(), [&](const Simplifier& one) { return one.method == method; });
    return found->run(input, output, fraction, job);
}
