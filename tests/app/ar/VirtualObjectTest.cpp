#include "app/ar/VirtualObjectLoader.h"
#include "core/base/OutputFile.h"
#include "core/base/Pixels.h"
#include "platform/queues/MainQueue.h"

#include <Eigen/Geometry>
#include <gtest/gtest.h>

#include <fstream>

namespace fs = std::filesystem;
using Eigen::Vector3f;

namespace {
/// The corners of a box, as scans keep it.
std::array<Vector3f, 8> corners(const Vector3f& low, const Vector3f& high) {
    std::array<Vector3f, 8> all;
    for (size_t i = 0; i < 8; ++i) all[i] = {(i % 4 == 1 || i % 4 == 2 ? high : low).x(), (i > 3 ? high : low).y(), (i % 4 > 1 ? high : low).z()};
    return all;
}

class VirtualObjects : public testing::Test {
protected:
    TemporaryFolder documents;

    /// A scan whose model is a box of many faces between these corners, without a floor.
    std::shared_ptr<Scan> scanOf(const std::string& name, const Vector3f& low, const Vector3f& high) {
        const fs::path folder = documents.path() / name;
        fs::create_directories(folder);
        std::ofstream model(folder / "textured_output.obj");
        const int cells = 40;
        for (int y = 0; y <= cells; ++y)
            for (int i = 0; i < 4 * cells; ++i) {
                const Vector3f sides[] = {{-1, 0, -1}, {1, 0, -1}, {1, 0, 1}, {-1, 0, 1}};
                const Vector3f at = sides[i / cells] + (sides[(i / cells + 1) % 4] - sides[i / cells]) * float(i % cells) / cells + Vector3f(0, 2 * float(y) / cells - 1, 0);
                model << "v " << ((low + high) / 2 + ((high - low) / 2).cwiseProduct(at)).transpose() << "\nvt " << float(i) / (4 * cells) << " " << float(y) / cells << "\n";
            }
        for (int y = 0; y < cells; ++y)
            for (int i = 0; i < 4 * cells; ++i) {
                const int a = y * 4 * cells + i + 1, b = y * 4 * cells + (i + 1) % (4 * cells) + 1, up = 4 * cells;
                for (const auto& [p, q, r] : {std::array{a, a + up, b}, std::array{b, a + up, b + up}})
                    model << "f " << p << "/" << p << " " << q << "/" << q << " " << r << "/" << r << "\n";
            }
        model.close();
        fs::copy_file(folder / "textured_output.obj", folder / "export.obj", fs::copy_options::overwrite_existing);
        EXPECT_TRUE(writeJpeg(folder / "textured_output.jpg", Pixels8(64, 64, 3, 99)));
        auto scan = Scan::init(folder);
        EXPECT_TRUE(scan && scan->prepareRecord());
        scan->scanInfo->title = name;
        return scan;
    }
    static Result<void> load(VirtualObjectLoader& loader, const VirtualObjectLoader::ObjectPtr& object) {
        std::optional<Result<void>> loaded;
        loader.beginLoading(object, [&](const auto&, const Result<void>& result) { loaded = result; });
        MainQueue::shared().runUntil([&] { return loaded.has_value(); });
        return *loaded;
    }
};
}

TEST_F(VirtualObjects, StandOnTheMiddleOfTheirBottom) {
    struct {
        const char* name;
        Vector3f low, high;                        // of the model
        std::optional<std::array<Vector3f, 8>> box;
        bool edited;
        float bottom;                              // what comes onto the surface
    } const cases[] = {
        {"as captured", {-0.2f, -0.3f, -0.1f}, {0.2f, 0.3f, 0.1f}, corners({-0.2f, -0.3f, -0.1f}, {0.2f, 0.3f, 0.1f}), false, -0.3f},
        {"stands on the ground", {1, 0, 2}, {1.4f, 0.5f, 2.2f}, corners({1, 0, 2}, {1.4f, 0.5f, 2.2f}), false, 0},
        {"a box that ends within the lowest voxels", {-0.2f, 0, -0.2f}, {0.2f, 0.5f, 0.2f}, corners({-0.2f, 0.024f, -0.2f}, {0.2f, 0.5f, 0.2f}), false, 0},
        {"without a box", {3, 1, 0}, {3.4f, 1.73f, 0.5f}, {}, false, 1},
        {"a box that was made smaller", {-1, -1, -1}, {1, 1, 1}, corners({-1, 0.2f, -1}, {1, 1, 1}), false, 0.2f},
        {"edited since", {5, 2, 5}, {5.3f, 2.6f, 5.3f}, corners({-0.2f, -0.3f, -0.1f}, {0.2f, 0.3f, 0.1f}), true, 2},
        {"a whole hall", {-8, -2, -12}, {8, 2, 12}, {}, false, -2},
    };
    for (const auto& one : cases) {
        auto scan = scanOf(one.name, one.low, one.high);
        if (one.box) scan->scanInfo->userOBB = std::make_shared<OrientedBoundingBox>(*one.box);
        if (one.edited) scan->scanInfo->editStatusTexturedModel = ScanInfo::EditStatus::Edited;
        VirtualObjectLoader loader;
        auto object = std::make_shared<ScanVirtualObject>(scan);
        ASSERT_TRUE(load(loader, object)) << one.name;
        const view3d::Box bounds = object->bounds();
        EXPECT_NEAR(bounds.low.y(), one.low.y() - one.bottom, 0.01f) << one.name;
        EXPECT_NEAR(bounds.center().x(), 0, 0.05f) << one.name;
        EXPECT_NEAR(bounds.center().z(), 0, 0.05f) << one.name;

        object->setYawAngle(1.2f);
        object->turntable()->setScale(3);
        EXPECT_NEAR(object->yawAngle(), 1.2f, 1e-4f);
        EXPECT_NEAR(object->bounds().low.y(), 3 * (one.low.y() - one.bottom), 0.03f) << one.name;   // doesn't sink as it grows
    }
}

TEST_F(VirtualObjects, AreLoadedOneAfterTheOtherAndMayGoMeanwhile) {
    const auto scan = scanOf("Vase", {0, 0, 0}, {0.2f, 0.2f, 0.2f});
    VirtualObjectLoader loader;
    std::vector<VirtualObjectLoader::ObjectPtr> objects;
    for (int i = 0; i < 3; ++i) {
        objects.push_back(std::make_shared<ScanVirtualObject>(scan));
        ASSERT_TRUE(load(loader, objects.back()));
        EXPECT_EQ(VirtualObject::owningObject(objects.back()->turntable()->children().at(0).get()), objects.back().get());
    }
    EXPECT_EQ(objects[0]->model(), objects[2]->model());   // its texture is large

    const auto late = std::make_shared<ScanVirtualObject>(scanOf("Late", {0, 0, 0}, {1, 1, 1}));
    loader.beginLoading(late, [](const auto&, const auto&) { FAIL() << "it was taken back"; });
    EXPECT_TRUE(loader.isLoading());
    EXPECT_EQ(loader.loadedObjects().back(), late);
    loader.unloadObject(4);
    loader.unloadObject(-1);
    EXPECT_EQ(loader.loadedObjects().size(), 4u);
    loader.unloadObject(3);
    EXPECT_FALSE(loader.isLoading());

    for (const char* file : {"textured_output.obj", "export.obj"}) fs::remove(scan->url / file);
    loader.unloadAll();
    EXPECT_TRUE(loader.loadedObjects().empty());
    EXPECT_FALSE(objects[0]->turntable());
    const auto gone = load(loader, std::make_shared<ScanVirtualObject>(scan));
    ASSERT_FALSE(gone);
    EXPECT_NE(gone.reason().find("Vase"), std::string::npos) << gone.reason();
    EXPECT_TRUE(loader.loadedObjects().empty());
    EXPECT_FALSE(loader.isLoading());
}
