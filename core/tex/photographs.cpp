#include "core/tex/photographs.h"

#include <Eigen/Geometry>
#include <filesystem>
#include <stdexcept>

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
    if (2 * inside < all)
        throw std::runtime_error("Most of the mesh lies more than 10 m from where the photographs were taken; its unit must be the metre");
    if (all && mesh.sizes().maxCoeff() < smallest)
        throw std::runtime_error("The mesh is smaller than a centimetre; its unit must be the metre");
}

}

LoadedFrames load_photographs(std::span<const float> positions, const std::string& frames_dir, const std::string& images_dir) {
    LoadedFrames frames;
    if (std::filesystem::is_directory(frames_dir)) frames = LoadAll(frames_dir, images_dir, images_dir, true, true);
    if (frames.empty()) throw std::runtime_error(frames.leftOut ? "None of the scan's photographs can be used" : "The scan has no photographs");
    check_fit(positions, frames);
    return frames;
}

void tell_left_out(const LoadedFrames& frames, size_t damaged, const Job& job) {
    frames.tell(job, damaged);
    const size_t all = frames.leftOut + frames.size(), lost = frames.leftOut + damaged;
    if (2 * lost > all) throw std::runtime_error("Most photographs can't be used: " + std::to_string(lost) + " of " + std::to_string(all) + " frames left out");
}

}
