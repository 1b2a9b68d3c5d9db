/*
 * Captures the same simulated table twice per voxel size, without and with the saliency depth
 * mask, and prints how much of the things and of their surroundings the mask leaves in the mesh.
 * Spots on the true surface are the measure: they are sampled once, the captured mesh is moved
 * into the scene's coordinates, and a short ray through a spot tells whether the mesh has a
 * surface there. The capture is steered by global settings and writes to the global documents
 * folder, so both must be set before a controller is made.
 */
#include "app/recording/SessionDriver.h"
#include "app/storage/AppSettings.h"
#include "bench/Benchmark.h"
#include "core/base/OutputFile.h"
#include "core/base/Parallel.h"
#include "core/ml/SaliencyModel.h"
#include "platform/ar/simulated/SimulatedWalk.h"
#include "platform/preferences/Folders.h"
#include "platform/scene/Shapes.h"

#include <Eigen/LU>
#include <algorithm>
#include <cstdio>

using namespace capture;
using Eigen::Vector3f;

namespace {
struct Spot {
    Vector3f point, normal;
    // Number of the 60 sampled camera poses that see the spot.
    int views = 0;
};

/// The true surface in `region`, as far as the walk shows it.
std::vector<Spot> shownSurface(const ar::SimulatedScene& scene, float spacing, const Eigen::AlignedBox3f& region) {
    const SimpleObjMesh surface = scene.surface(spacing, region);
    std::vector<Spot> spots;
    for (size_t i = 0; i < surface.indices.size(); i += 6) {   // every second face: the halves of a square
        Vector3f p[3];
        for (size_t k = 0; k < 3; ++k) p[k] = Vector3f::Map(&surface.positions[size_t(surface.indices[i + k]) * 3]);
        spots.push_back({(p[0] + p[1] + p[2]) / 3, (p[1] - p[0]).cross(p[2] - p[0]).normalized()});
    }
    constexpr size_t lanes = ar::SimulatedScene::Rays::count;
    // Rays are traced in blocks as wide as Rays, rounded up: with 8 lanes, 17 spots make (17 + 7)
    // / 8 = 3 blocks. A block writes to its own spots alone, so the threads need no lock. Without
    // spots there are no blocks, and size() - 1 below isn't reached.
    parallelFor((spots.size() + lanes - 1) / lanes, [&](size_t block) {
        ar::SimulatedScene::Rays rays;
        for (int f = 0; f < 60; ++f) {
            const Vector3f from = scene.handheldPose(scene.pathSeconds() * f / 60).block<3, 1>(0, 3);
            float reach[lanes];
            for (size_t i = 0; i < lanes; ++i) {
                // The last block may be short; its spare lanes repeat the last spot, and the loop
                // after the trace leaves them out so that it isn't counted twice.
                const Spot& spot = spots[std::min(block * lanes + i, spots.size() - 1)];
                Vector3f to = spot.point - from;
                // The length has to be stored before the division turns the vector into a
                // direction.
                reach[i] = to.norm(), to /= reach[i];
                rays.x[i] = to.x(), rays.y[i] = to.y(), rays.z[i] = to.z();
                // Seen from behind or at more than about 72 degrees from the normal (cosine below
                // 0.3), a spot doesn't count as shown; the huge reach makes the comparison below
                // fail for a hit at room distance.
                if (-to.dot(spot.normal) < 0.3f) reach[i] = 1e9f;
            }
            scene.trace(from, rays);
            // The spot is seen if nothing stops the ray more than 3 mm before it: at 1.500 m a hit
            // at 1.498 m counts, one at 1.200 m is something in front.
            for (size_t i = 0; i < lanes && block * lanes + i < spots.size(); ++i) spots[block * lanes + i].views += rays.distance[i] > reach[i] - 0.003f;
        }
    });
    std::erase_if(spots, [&](const Spot& spot) { return spot.views < 3 || !region.contains(spot.point); });
    return spots;
}

// Takes the place of the capture screen: messages go to the console, no alert action is chosen,
// and the saved scan is kept for the caller. It stays null if nothing was saved.
struct Silent final : CaptureView {
    std::shared_ptr<Scan> saved;
    void showAlert(const std::string&, const std::string& message, const std::vector<AlertAction>&) override { std::printf("  %s\n", message.c_str()); }
    void showBanner(const std::string&, const std::string& text, double) override { std::printf("  %s\n", text.c_str()); }
    void scanSaved(const std::shared_ptr<Scan>& scan) override { saved = scan; }
};

/// The captured surface, in the scene's place.
view3d::GeometryPtr capturedTable(const std::shared_ptr<const ar::SimulatedScene>& scene, DepthMaskMode mask) {
    AppSettings::depthMaskMode.set(mask);
    Silent view;
    CaptureController controller(std::make_unique<ar::Session>(ar::simulatedSource({.scene = scene}), 1), view);
    controller.scanModeSelected(ScanMode::HighRes);
    controller.viewWillAppear();
    SessionDriver(controller, {.checksDisk = false}).run([] { return true; });
    SimpleObjMesh mesh;
    // A null result covers both a capture that saved nothing and a mesh that can't be read; run()
    // then stops.
    if (!view.saved || !simple_obj_load((view.saved->url / "export.obj").c_str(), mesh)) return nullptr;
    const auto map = ar::readWorldMap(view.saved->url / "world_map.arkit");
    // Two steps in one matrix: the inverse leads from the mesh to the world map's coordinates,
    // placeFromWorld from there to the scene, where the true spots lie.
    const Eigen::Matrix4f placeFromMesh = map->placeFromWorld * view.saved->scanInfo->transformToWorldMap.inverse();
    for (size_t i = 0; i < mesh.positions.size(); i += 3) {
        // The map writes straight into the mesh's positions; eval() finishes the product before
        // its own input is overwritten.
        auto p = Vector3f::Map(&mesh.positions[i]);
        p = (placeFromMesh * p.homogeneous()).head<3>().eval();
    }
    auto geometry = view3d::meshGeometry(std::move(mesh));
    geometry->prepareHits();
    return geometry;
}

std::vector<uint8_t> found(const view3d::Geometry& mesh, const std::vector<Spot>& spots) {
    // The ray starts 10 mm above the spot and runs 20 mm against the normal, so a surface up to 10
    // mm off on either side is found. The results are bytes because threads write neighbouring
    // elements at once, which the packed bits of vector<bool> don't allow.
    constexpr float reach = 0.01f;   // across the surface, to both sides
    std::vector<uint8_t> found(spots.size());
    parallelFor(spots.size(), [&](size_t i) { found[i] = mesh.hit({spots[i].point + reach * spots[i].normal, -spots[i].normal}, true, 2 * reach).has_value(); }, 4096);
    return found;
}

void run() {
    const auto scene = ar::SimulatedScene::named("table");
    ml::SaliencyModel model;
    const Pixels8 picture = ar::SimulatedSensor(scene, {.width = 320, .height = 240}).colour(scene->handheldPose(5), 0);
    (void)model.predict(picture);
    // One prediction has run before the clock starts, which keeps the cost of a first call out of
    // the figure.
    std::printf("  a mask: %.1f ms\n", seconds([&] { (void)model.predict(picture); }, 20) * 1000);

    TemporaryFolder documents;
    setDocumentsFolder(documents.path());
    AppSettings::autoFastTextureModels.set(false);
    Eigen::AlignedBox3f things = scene->subject();
    things.min().y() += 0.003f;   // the sheet below them is none
    std::vector<Spot> on = shownSurface(*scene, 0.004f, things), off = shownSurface(*scene, 0.015f, scene->bounds());
    // Leaves the surroundings: spots inside the subject's box go, except those in its lowest 3 mm,
    // which belong to the sheet. With the box's bottom at 0.700 m, a spot at 0.702 m stays and one
    // at 0.704 m goes.
    std::erase_if(off, [&](const Spot& spot) { return scene->subject().exteriorDistance(spot.point) == 0 && spot.point.y() > things.min().y(); });
    const Eigen::AlignedBox3f table(Vector3f(-0.5f, 0.6f, -0.5f), Vector3f(0.5f, 0.75f, 0.5f));
    for (float voxel : {0.009f, 0.006f}) {
        AppSettings::highResModeVoxelSize.set(voxel);
        const auto whole = capturedTable(scene, DepthMaskModeNone), masked = capturedTable(scene, DepthMaskModeSaliency);
        if (!whole || !masked) return (void)std::printf("  failed\n");
        std::printf("  with voxels of %.0f mm\n", double(voxel) * 1000);
        const auto thingsWhole = found(*whole, on), thingsMasked = found(*masked, on);
        size_t had = 0, has = 0, both = 0;
        // The third figure is a share of what was there without the mask: of 5000 spots, 4500
        // found without and 4410 found in both give 90 % and 98 %.
        for (size_t i = 0; i < on.size(); ++i) had += thingsWhole[i], has += thingsMasked[i], both += thingsWhole[i] && thingsMasked[i];
        const double all = double(on.size()) / 100;
        std::printf("  of the things' surface: without mask %.1f %%, with mask %.1f %%, which keeps %.1f %% of the first\n", double(had) / all, double(has) / all, 100 * double(both) / double(had));
        const auto before = found(*whole, off), after = found(*masked, off);
        double kept[2] = {}, there[2] = {};
        // Index 0 is the table, 1 the room. Spots that the unmasked capture lacks count in neither
        // sum, so gaps in the capture itself aren't blamed on the mask.
        for (size_t i = 0; i < off.size(); ++i) {
            const bool inRoom = !table.contains(off[i].point);
            there[inRoom] += before[i], kept[inRoom] += before[i] && after[i];
        }
        std::printf("  of the rest that is there without mask: %.1f %%; of the table alone %.1f %%, of the room %.1f %%\n",
                    100 * (kept[0] + kept[1]) / (there[0] + there[1]), 100 * kept[0] / there[0], 100 * kept[1] / there[1]);
    }
    setDocumentsFolder({});
}
}

extern const Benchmark objectMask{"mask", "the table's scene captured with and without the object mask", run};
