#include "core/Fusion/DensePipeline.h"
#include "core/geometry/ObjText.h"
#include "tests/core/Fusion/BallInRoom.h"

#include <algorithm>
#include <gtest/gtest.h>
#include <map>
#include <memory>
#include <set>

namespace {

const Eigen::Vector3f centre(1.61f, 1.307f, 1.604f);  // of the room in the volume
const kinectfusion::GlobalConfiguration centimetres{{321, 261, 321}, 0.01f, 0.04f};

std::unique_ptr<kinectfusion::Pipeline> roomSeenBy(int frames, float noise) {
    auto pipeline = std::make_unique<kinectfusion::Pipeline>(BallInRoom::camera(), centimetres);
    for (int i = 0; i < frames; ++i)
        pipeline->process_frame(BallInRoom::depth(BallInRoom::camera(), BallInRoom::pose(i, frames), noise, unsigned(i)),
                                BallInRoom::pose(i, frames, centre));
    return pipeline;
}

Eigen::Vector3f point(const IsoMesh& mesh, size_t vertex) { return Eigen::Vector3f::Map(&mesh.vertices[vertex * 3]) * 0.01f - centre; }

float medianError(const IsoMesh& mesh) {
    std::vector<float> errors;
    for (size_t v = 0; v < mesh.num_vertices(); ++v) errors.push_back(std::abs(BallInRoom::distance(point(mesh, v))));
    std::nth_element(errors.begin(), errors.begin() + long(errors.size() / 2), errors.end());
    return errors[errors.size() / 2];
}

}  // namespace

TEST(DensePipeline, FindsTheTrueSurface) {
    const auto pipeline = roomSeenBy(16, 0.005f);
    const IsoMesh mesh = pipeline->extract_mesh();
    EXPECT_GT(mesh.num_triangles(), 300000u);
    EXPECT_LT(medianError(mesh), 0.006f);  // vertices lie in the middle of an edge
    EXPECT_LT(medianError(marching_cubes_tsdf(pipeline->volume(), {.leastWeight = 4 * sureWeight})), 0.001f);
}

// A ball in free space has a closed surface, although it crosses many blocks.
TEST(DensePipeline, SurfacesHaveNoHolesAndFaceTheCamera) {
    const IsoMesh mesh = roomSeenBy(24, 0)->extract_mesh();
    std::map<std::pair<uint32_t, uint32_t>, int> edges;
    double volume = 0;
    for (size_t f = 0; f < mesh.num_triangles(); ++f) {
        const uint32_t* corners = &mesh.indices[f * 3];
        const Eigen::Vector3f a = point(mesh, corners[0]), b = point(mesh, corners[1]), c = point(mesh, corners[2]);
        if (a.norm() > 0.45f) continue;
        volume += a.dot(b.cross(c)) / 6;
        if (a.y() < -0.37f) continue;  // the board hides the foot
        for (int k = 0; k < 3; ++k) {
            ++edges[{corners[k], corners[(k + 1) % 3]}];
            --edges[{corners[(k + 1) % 3], corners[k]}];
        }
    }
    EXPECT_GT(edges.size(), 10000u);
    for (const auto& [edge, unpaired] : edges)
        if (unpaired && point(mesh, edge.first).y() > -0.35f) FAIL() << "hole at " << point(mesh, edge.first).transpose();
    EXPECT_NEAR(volume, 4.18879 * 0.4 * 0.4 * 0.4, 0.01);
}

// A post of 1 cm and a slat of 1.5 × 5 cm before a far wall: no frame measures a surface beside them, only air.
TEST(DensePipeline, ThinThingsStayWhole) {
    const Eigen::Vector3f middle(0.6f, 0.4f, 0.6f);
    const Eigen::Array3f places[] = {{-0.15f, 0, 0}, {0.15f, 0, 0}}, halves[] = {{0.005f, 9, 0.005f}, {0.025f, 9, 0.0075f}};
    kinectfusion::Pipeline pipeline(BallInRoom::camera(), {{121, 81, 121}, 0.01f, 0.06f});
    for (int i = 0; i < 40; ++i) {
        Eigen::Affine3f pose(Eigen::AngleAxisf(2.4f * (float(i) / 39 - 0.5f), Eigen::Vector3f::UnitY()));
        const Eigen::Vector3f eye = pose * Eigen::Vector3f(0, 0.01f * float(i % 7), -0.9f);
        PixelsF depth(256, 192, 1, 3);
        for (int y = 0; y < depth.height; ++y)
            for (int x = 0; x < depth.width; ++x) {
                const Eigen::Array3f ray = pose * Eigen::Vector3f((float(x) - 127.5f) / 190, (float(y) - 95.5f) / 190, 1);
                for (int k = 0; k < 2; ++k) {
                    const Eigen::Array3f through = (places[k] - eye.array()) / ray, half = (halves[k] / ray).abs();
                    const float enters = (through - half).maxCoeff(), leaves = (through + half).minCoeff();
                    if (enters < leaves) depth.at(x, y) = std::min(depth.at(x, y), enters);
                }
            }
        pose.translation() = middle + eye;
        pipeline.process_frame(depth, pose.matrix());
    }
    const IsoMesh mesh = pipeline.extract_mesh();
    std::map<std::pair<uint32_t, uint32_t>, int> uses;
    for (size_t i = 0; i < mesh.indices.size(); ++i) ++uses[std::minmax(mesh.indices[i], mesh.indices[i % 3 == 2 ? i - 2 : i + 1])];
    std::set<std::pair<bool, long>> layers;   // of 1 cm, by thing
    int open = 0;
    for (const auto& [edge, count] : uses) {
        const Eigen::Vector3f p = Eigen::Vector3f::Map(&mesh.vertices[edge.first * size_t(3)]) * 0.01f - middle;
        if (std::abs(p.y()) < 0.2f) layers.insert({p.x() > 0, std::lround(p.y() * 100 + 0.25f)}), open += count == 1;
    }
    EXPECT_GE(layers.size(), 80u);
    EXPECT_EQ(open, 0);
}

TEST(DensePipeline, LiveFramesTakeTurnsWithTheHalves) {
    kinectfusion::Pipeline pipeline(BallInRoom::camera(), centimetres);
    const PixelsF depth = BallInRoom::depth(BallInRoom::camera(), BallInRoom::pose(0, 1));
    auto seenRows = [&] {
        int lowest = 1000, highest = -1;
        for (int x = 0; x < 321; x += 2)
            for (int y = 0; y < 261; ++y)
                for (int z = 0; z < 321; z += 2)
                    if (pipeline.volume().voxel({x, y, z}).weight) lowest = std::min(lowest, y), highest = std::max(highest, y);
        return std::pair(lowest, highest);
    };
    EXPECT_EQ(seenRows(), std::pair(1000, -1));
    pipeline.process_live_frame(depth, BallInRoom::pose(0, 1, centre));
    EXPECT_EQ(seenRows().first, 130);
    pipeline.process_live_frame(depth, BallInRoom::pose(0, 1, centre));
    EXPECT_LT(seenRows().first, 50);
    EXPECT_GT(seenRows().second, 150);
}

TEST(DensePipeline, AMeshThatCantBeWrittenIsAFailure) {
    EXPECT_EQ(roomSeenBy(2, 0)->save_mesh("/nowhere/mesh.obj", {0, 0, 0}).success, 0);
}
