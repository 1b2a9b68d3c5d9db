#include "app/refine/Simplify.h"

#include "app/storage/AppSettings.h"
#include "core/geometry/SimpleObjMesh.h"
#include "core/meshing/SimplifyFiles.h"

#include <algorithm>

namespace {
/// The fast way comes as near to the truth as the careful one, in a tenth of its time, and takes the least memory.
SaveAnchorReturnInfo simplifyBySize(const std::string& input, const std::string& output, float fraction, const Job& job) {
    if (int64_t(uint32_t(ReadObjInfo(input.c_str()))) >= AppSettings::maxProcessableMeshSize()) {
        job.fail("This Scan is too large to simplify.");
        return {};
    }
    return SimplifyMeshFileChunks(input, output, fraction, job);
}
}

std::span<const Simplifier> simplifiers() {
    static constexpr Simplifier all[] = {
        {SimplifyMethod::Automatic, "automatic", simplifyBySize},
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
    const auto all = simplifiers();
    return std::find_if(all.begin(), all.end(), [&](const Simplifier& one) { return one.method == method; })->run(input, output, fraction, job);
}
