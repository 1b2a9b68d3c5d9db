/*
 * Tells how much of each simulated scene a walk shows and how much of it the refined mesh then
 * covers. The scene's surface becomes a list of spots; those that can't be seen from free air or
 * lie outside the subject are dropped, and the rest are the 100 % for the shares that follow.
 * `findSeen` holds the walk's depth readings against them, then a sample scan of the same walk is
 * written, refined and probed with short rays.
 */
#include "app/recording/SampleScan.h"
#include "app/refine/ScanProcess.h"
#include "bench/Benchmark.h"
#include "core/base/OutputFile.h"
#include "core/base/Parallel.h"
#include "platform/scene/Shapes.h"

#include <Eigen/LU>
#include <algorithm>
#include <cstdio>
#include <random>

using Eigen::Vector3f;

namespace {
struct Spot {
    Vector3f point, normal;
    bool visible = false, seen = false;
};

std::vector<Spot> spotsOf(const SimpleObjMesh& surface) {
    std::vector<Spot> spots;
    for (size_t i = 0; i < surface.indices.size(); i += 6) {   // every second face: the halves of a square
        Vector3f p[3];
        for (size_t k = 0; k < 3; ++k) p[k] = Vector3f::Map(&surface.positions[size_t(surface.indices[i + k]) * 3]);
        spots.push_back({(p[0] + p[1] + p[2]) / 3, (p[1] - p[0]).cross(p[2] - p[0]).normalized()});
    }
    return spots;
}

/// Marks what a device that is held anywhere in free air could see.
void findVisible(const ar::SimulatedScene& scene, std::vector<Spot>& spots) {
    // A fixed seed keeps the results of different runs comparable.
    std::mt19937 random(1);
    const Eigen::AlignedBox3f room = scene.bounds();
    std::vector<Vector3f> places;
    // Draws until 400 places fit, so the scene must have free air between 0.4 and 2.1 m of height,
    // more than 20 cm from its surfaces.
    while (places.size() < 400) {
        Vector3f p = Vector3f::NullaryExpr([&] { return std::uniform_real_distribution<float>(0, 1)(random); });
        p = room.min() + p.cwiseProduct(room.sizes());
        if (p.y() > 0.4f && p.y() < 2.1f && scene.distance(p) > 0.2f) places.push_back(p);
    }
    constexpr size_t lanes = ar::SimulatedScene::Rays::count;
    // The number of blocks is rounded up, and the last one fills its empty lanes with the final
    // spot: with 8 lanes and 20 spots there are 3 blocks, the third holding spots 16 to 19 and
    // then 19 four more times.
    parallelFor((spots.size() + lanes - 1) / lanes, [&](size_t block) {
        ar::SimulatedScene::Rays rays;
        for (const Vector3f& place : places) {
            float reach[lanes];
            bool useful = false;
            for (size_t i = 0; i < lanes; ++i) {
                const Spot& spot = spots[std::min(block * lanes + i, spots.size() - 1)];
                Vector3f to = spot.point - place;
                reach[i] = to.norm(), to /= reach[i];
                rays.x[i] = to.x(), rays.y[i] = to.y(), rays.z[i] = to.z();
                // Spots already visible, more than 4 m away or seen at a flat angle (over about 73
                // degrees from the normal) get a reach far beyond the scene, which takes them out
                // of the distance test below.
                if (spot.visible || reach[i] > 4 || -to.dot(spot.normal) < 0.3f) reach[i] = 1e9f;
                else useful = true;
            }
            if (!useful) continue;
            scene.trace(place, rays);
            // A ray that gets as far as the spot, less 3 mm, met nothing before it. Repeated lanes
            // are left out, so each spot is written by one block only.
            for (size_t i = 0; i < lanes && block * lanes + i < spots.size(); ++i)
                if (rays.distance[i] > reach[i] - 0.003f) spots[block * lanes + i].visible = true;
        }
    });
}

/// Marks what the walk shows well: close to a reading of high confidence.
void findSeen(const SampleScan& sample, const ar::SimulatedScene& scene, std::vector<Spot>& spots) {
    auto options = sample.sensor;
    options.offset = ar::Offset::None;
    const ar::SimulatedSensor sensor(ar::SimulatedScene::named(scene.name(), sample.light), options);
    const Eigen::Matrix3f k = sensor.intrinsics();
    const float scale = float(options.depthWidth) / float(options.width);
    for (int f = 0; f < sample.frames; ++f) {
        const Eigen::Matrix4f pose = scene.handheldPose(scene.pathSeconds() * f / sample.frames, sample.path), cameraFromWorld = pose.inverse();
        const auto depth = sensor.depth(pose, uint32_t(f));
        parallelFor(spots.size(), [&](size_t i) {
            Spot& spot = spots[i];
            if (spot.seen) return;
            const Vector3f c = (cameraFromWorld * spot.point.homogeneous()).head<3>();
            const float z = -c.z();
            if (z < 0.1f) return;
            // Projects with the intrinsics of the colour picture, then scales to depth pixels.
            // Picture rows run downwards while y points up, hence the minus for y.
            const long x = std::lround((k(0, 0) * c.x() / z + k(0, 2)) * scale), y = std::lround((-k(1, 1) * c.y() / z + k(1, 2)) * scale);
            if (x < 0 || y < 0 || x >= depth.metres.width || y >= depth.metres.height) return;
            // Both have to hold: confidence 2, and a reading within 3 cm of the spot's own depth,
            // which rules out something nearer in the same pixel.
            spot.seen = depth.confidence.at(int(x), int(y)) == 2 && std::abs(depth.metres.at(int(x), int(y)) - z) < 0.03f;
        }, 4096);
    }
}

void run() {
    std::printf("  %-10s %8s %8s %8s %10s %10s %10s\n", "", "seconds", "visible", "seen", "refined", "in 1 cm", "in 3 cm");
    for (const std::string& name : ar::SimulatedScene::names()) {
        SampleScan sample;
        sample.scene = name, sample.light = ar::SimulatedScene::Light::Plain;
        sample.sensor.width = 480, sample.sensor.height = 360, sample.sensor.depthNoise = 1;
        const auto scene = ar::SimulatedScene::named(name, sample.light);
        sample.frames = int(scene->pathSeconds() * 5);
        std::vector<Spot> spots = spotsOf(scene->surface(0.02f));
        findVisible(*scene, spots);
        const Eigen::AlignedBox3f subject(scene->subject().min().array() - 0.01f, scene->subject().max().array() + 0.01f);
        std::erase_if(spots, [&](const Spot& spot) { return !spot.visible || !subject.contains(spot.point); });
        findSeen(sample, *scene, spots);
        size_t seen = 0;
        for (const Spot& spot : spots) seen += spot.seen;
        // A hundredth of the spots, so dividing by it gives percent: for 50,000 spots it is 500,
        // the table shows 50k, and 45,000 seen make 90 %.
        const double all = double(spots.size()) / 100;
        std::printf("  %-10s %8.0f %7.0fk %7.1f%%", name.c_str(), scene->pathSeconds(), all / 10, double(seen) / all);
        std::fflush(stdout);

        TemporaryFolder folder;
        const auto written = sample.write(folder.path() / "scan");
        const auto scan = written ? Scan::init(folder.path() / "scan") : nullptr;
        if (!scan) {
            std::printf("  failed\n");
            continue;
        }
        auto refine = RefineScanProcess::withSettings();
        refine.voxelSizeMM = 21;   // what a room gets
        const auto made = refine.run(*scan);
        SimpleObjMesh mesh;
        if (!made || !simple_obj_load((scan->url / "export_refined.obj").c_str(), mesh)) {
            std::printf("  failed\n");
            continue;
        }
        const size_t faces = mesh.numFaces();
        const view3d::GeometryPtr refined = view3d::meshGeometry(std::move(mesh));
        refined->prepareHits();
        auto within = [&](float reach) {   // across the surface, to both sides
            // Bytes and not `bool`: `std::vector<bool>` packs bits, and neighbouring writes from
            // several threads would collide.
            std::vector<uint8_t> found(spots.size());
            parallelFor(spots.size(), [&](size_t i) {
                // The ray starts `reach` outside and runs back for twice that: with 0.01 it covers
                // 1 cm in front of the spot to 1 cm behind it.
                found[i] = refined->hit({spots[i].point + reach * spots[i].normal, -spots[i].normal}, true, 2 * reach).has_value();
            }, 4096);
            return double(std::count(found.begin(), found.end(), 1)) / all;
        };
        std::printf(" %9zuk %9.1f%% %9.1f%%\n", faces / 1000, within(0.01f), within(0.03f));
    }
}
}

extern const Benchmark sceneCoverage{"coverage", "how much of the simulated scenes their walks show", run};
