#include "app/refine/Simplify.h"

#include "app/storage/AppSettings.h"
#include "core/geometry/SimpleObjMesh.h"
#include "core/meshing/FastSimplify.h"

#include <algorithm>

std::span<const Simplifier> simplifiers() {
    static constexpr Simplifier all[] = {{SimplifyMethod::Fast, "fast", SimplifyMeshFile}};
    return all;
}

SaveAnchorReturnInfo simplifyMesh(SimplifyMethod method, const std::string& input, const std::string& output, float fraction, const Job& job) {
    if (method == SimplifyMethod::Automatic) {
        const int64_t vertices = uint32_t(ReadObjInfo(input.c_str()));
        if (vertices >= AppSettings::maxProcessableMeshSize()) {
            job.fail("This Scan is too large to simplify.");
            return {};
        }
        method = SimplifyMethod::Fast;
    }
    const auto all = simplifiers();
    const auto found = std::find_if(all.begin(), all.end(), [&](const Simplifier& one) { return one.method == method; });
    return found->run(input, output, fraction, job);
}
