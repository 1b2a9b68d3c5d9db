/*
 * Loads the photographs of a scan and checks that they and the mesh belong together.
 * load_photographs compares the size and place of the mesh with the camera positions,
 * turn_towards_cameras uses the frames to decide whether the faces must be flipped, and
 * tell_left_out judges the losses once the photographs have been read. turn_towards_cameras needs
 * at least one frame, which load_photographs ensures by throwing otherwise.
 */
#include "core/tex/photographs.h"

#include "core/base/Parallel.h"
#include "core/tex/DepthRender.h"

#include <Eigen/Geometry>
#include <filesystem>
#include <numeric>
#include <stdexcept>
#include <utility>

namespace tex {
namespace {

void check_fit(std::span<const float> positions, const LoadedFrames& frames) {
    constexpr float reach = 10, smallest = 0.01f;  // metres; a depth sensor sees half as far
    Eigen::AlignedBox3f near, mesh;
    for (const FrameData& frame : frames) near.extend(Eigen::Vector3f(frame.camera.imagePose.topRightCorner<3, 1>()));
    near.min().array() -= reach, near.max().array() += reach;
    size_t inside = 0, all = positions.size() / 3;
    for (size_t i = 0; i < all; ++i) {
        Eigen::Vector3f p = Eigen::Vector3f::Map(&positions[3 * i]);
        mesh.extend(p);
        inside += near.contains(p);
    }
    // A room 4 m wide but given in millimetres spans 4000 units and fails here; in kilometres it
    // spans 0.004 and fails the next test. A mesh with exactly half its vertices inside passes.
    if (2 * inside < all)
        throw std::runtime_error("Most of the mesh lies more than 10 m from where the photographs were taken; its unit must be the meter");
    if (all && mesh.sizes().maxCoeff() < smallest)
        throw std::runtime_error("The mesh is smaller than a centimeter; its unit must be the meter");
}

/// How much of the mesh a photograph shows from the front, less what it shows from behind, in pixels.
double front_less_back(const SimpleObjMesh& mesh, const Camera2& camera) {
    std::vector<ProjectedVertex> seen;
    projectVertices(mesh, camera, seen);
    DepthRender depth;
    depth.render(mesh, camera, seen, 8);
    double sum = 0;
    for (size_t i = 0; i < mesh.indices.size(); i += 3) {
        const ProjectedVertex &a = seen[mesh.indices[i]], &b = seen[mesh.indices[i + 1]], &c = seen[mesh.indices[i + 2]];
        // A triangle with a corner that isn't in front of the camera has no usable projection.
        // Written this way, the test also rejects NaN.
        if (!(a.inverse > 0 && b.inverse > 0 && c.inverse > 0)) continue;
        const float x = (a.x + b.x + c.x) / 3, y = (a.y + b.y + c.y) / 3, inverse = (a.inverse + b.inverse + c.inverse) / 3;
        if (!(x >= 0 && y >= 0 && x <= float(camera.imageWidth) - 1 && y <= float(camera.imageHeight) - 1)) continue;
        // The inverse depth is larger for what is nearer, so a face counts when its centre lies at
        // most about 5% behind the surface seen there. The product is twice the signed area: (0,
        // 0), (0, 10), (10, 0) gives +100, and swapping two corners gives -100.
        if (inverse >= 0.95f * depth.at(x, y)) sum += double((b.y - a.y) * (c.x - a.x) - (b.x - a.x) * (c.y - a.y));   // rows run downwards
    }
    return sum;
}

}

void turn_towards_cameras(std::vector<uint32_t>& faces, std::span<const float> positions, const LoadedFrames& frames, const Job& job) {
    SimpleObjMesh mesh;
    mesh.indices = faces;
    mesh.positions.assign(positions.begin(), positions.end());
    double sums[12];   // a few photographs tell
    // The samples are spread evenly over the scan; with fewer than 12 frames some are used
    // repeatedly.
    parallelFor(std::size(sums), [&](size_t i) { sums[i] = front_less_back(mesh, frames[i * frames.size() / std::size(sums)].camera); });
    // A sum of zero, as when no face is seen, leaves the mesh as it is.
    if (std::accumulate(std::begin(sums), std::end(sums), 0.) >= 0) return;
    // Swapping two corners reverses the winding and leaves the first corner in place.
    for (size_t i = 0; i < faces.size(); i += 3) std::swap(faces[i + 1], faces[i + 2]);
    job.note("The mesh was inside out and has been turned");
}

LoadedFrames load_photographs(std::span<const float> positions, const std::string& frames_dir, const std::string& images_dir) {
    LoadedFrames frames;
    if (std::filesystem::is_directory(frames_dir)) frames = LoadWithPosesInUse(frames_dir, images_dir, true);
    if (frames.empty()) throw std::runtime_error(frames.leftOut ? "None of the scan's photographs can be used" : "The scan has no photographs");
    check_fit(positions, frames);
    return frames;
}

void tell_left_out(const LoadedFrames& frames, size_t damaged, const Job& job) {
    frames.tell(job, damaged);
    const size_t all = frames.leftOut + frames.size(), lost = frames.leftOut + damaged;
    // The damaged frames are still part of frames.size(), so they are added only to the losses.
    // With 3 left out, 7 loaded and 2 damaged, 5 of 10 are lost, which still passes.
    if (2 * lost > all) throw std::runtime_error("Most photographs can't be used: " + std::to_string(lost) + " of " + std::to_string(all) + " frames left out");
}

}
