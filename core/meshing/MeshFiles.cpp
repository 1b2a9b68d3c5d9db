#include "core/meshing/MeshFiles.h"

#include "core/base/Log.h"
#include "core/base/Parallel.h"
#include "core/meshing/EditFile.h"
#include "core/meshing/Smooth.h"

SaveAnchorReturnInfo UndupeVertsFile(const std::string& path, const Job& job) {
    return UndupeVertsFileWithOffset(path, Eigen::Vector3f::Zero(), job);
}

SaveAnchorReturnInfo UndupeVertsFileWithOffset(const std::string& path, const Eigen::Vector3f& offset, const Job& job) {
    return editMeshFile(path, path, {}, job, [&](ObjText& content, const Job&) -> Result<void> {
        auto& positions = content.mesh.positions;
        parallelFor(positions.size(), [&](size_t i) { positions[i] += offset[Eigen::Index(i % 3)]; }, 1 << 16);
        return {};
    });
}

SaveAnchorReturnInfo SmoothMeshFile(const std::string& input, const std::string& output, int iterations, const Job& job) {
    return editMeshFile(input, output, {}, job, [&](ObjText& content, const Job& step) -> Result<void> {
        if (iterations > 0) logFormat(" Smoothing for %i iterations...", iterations);
        smoothMesh(content.mesh, iterations, step);
        return {};
    });
}

SaveAnchorReturnInfo SmoothMeshFileOpenMesh(const std::string& input, const std::string& output, int iterations, const Job& job) {
    return editMeshFile(input, output, {}, job, [&](ObjText& content, const Job& step) -> Result<void> {
        smoothGently(content.mesh, iterations, step);
        return {};
    });
}
