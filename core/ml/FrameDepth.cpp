#include "core/ml/FrameDepth.h"

#include "core/base/Log.h"
#include "core/geometry/DepthFiles.h"
#include "core/tex/DepthRender.h"

PixelsF frameDepth(const FrameData& frame, const SimpleObjMesh& mesh, bool hasOffset) {
    if (!frame.depthPath.empty()) {
        if (auto saved = readDepthFrame(frame, 0, hasOffset)) return std::move(saved->depth);
        else logLine("[ml] " + saved.reason());
    }
    if (mesh.indices.empty()) return {};
    std::vector<tex::ProjectedVertex> seen;
    tex::projectVertices(mesh, frame.camera, seen);
    tex::DepthRender render;
    render.render(mesh, frame.camera, seen, std::max(int(frame.camera.imageWidth) / 256, 1));   // as fine as saved depth
    PixelsF depth(render.width, render.height);
    for (size_t i = 0; i < depth.data.size(); ++i) depth.data[i] = render.inverse[i] > 0 ? 1 / render.inverse[i] : 0;
    return depth;
}
