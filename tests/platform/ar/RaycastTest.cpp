#include "platform/ar/Session.h"
#include "platform/ar/simulated/SimulatedWalk.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>

using namespace ar;
using Eigen::Vector3f;

namespace {
const Eigen::Vector2f middle(0.5f, 0.5f);

/// A walk at ten frames a second, for speed.
struct Walk final : FrameSource {
    std::unique_ptr<FrameSource> source;
    Walk(const char* scene, double seconds) : source(simulatedSource({.scene = SimulatedScene::named(scene, SimulatedScene::Light::Plain), .seconds = seconds})) {}
    std::string place() const override { return source->place(); }
    std::optional<Moment> next() override { return source->next(), source->next(), source->next(); }
};
std::unique_ptr<FrameSource> walk(const char* scene, double seconds) { return std::make_unique<Walk>(scene, seconds); }

/// A depth sensor above nothing but an endless plane that slopes by some degrees.
struct Slope final : FrameSource {
    struct Content final : FrameContent {
        float degrees;
        bool hasColour() const override { return false; }
        Pixels8 colour(int) const override { return {}; }
        std::optional<Depth> depth(const DepthReading&) const override {
            Depth depth{PixelsF(256, 192), Pixels8(256, 192, 1, 2), Pixels8(256, 192)};
            const float radians = degrees * float(M_PI) / 180;
            for (int y = 0; y < 192; ++y)   // the camera looks straight down from 1 m, its picture's top to -z
                for (int x = 0; x < 256; ++x) depth.metres.at(x, y) = 1 / (1 + std::tan(radians) * (float(x) - 128) / 200);
            return depth;
        }
    };
    float degrees;
    explicit Slope(float degrees) : degrees(degrees) {}
    std::string place() const override { return "slope"; }
    bool isTracked() const override { return true; }
    std::optional<Moment> next() override {
        Moment moment;
        moment.placeFromCamera.topLeftCorner<3, 3>() = Eigen::AngleAxisf(-float(M_PI) / 2, Vector3f::UnitX()).toRotationMatrix();
        moment.intrinsics << 200, 0, 128, 0, 200, 96, 0, 0, 1;
        moment.imageWidth = 256, moment.imageHeight = 192;
        auto content = std::make_shared<Content>();
        content->degrees = degrees;
        moment.content = content;
        return moment;
    }
};
}

TEST(Raycast, MeetsWhatIsThere) {
    for (const char* scene : {"room", "table", "corridor"}) {
        Session session(walk(scene, 12), 3);
        session.run({.planeDetection = true}, {});
        std::vector<float> errors;
        int rays = 0, missed = 0, frames = 0, floating = 0;
        while (const FramePtr frame = session.next()) {
            if (frame->tracking != Tracking::Normal || ++frames % 4) continue;
            for (const float x : {0.2f, 0.5f, 0.8f})
                for (const float y : {0.2f, 0.5f, 0.8f}) {
                    const auto any = session.raycast(frame->raycastQuery({x, y}, RaycastTarget::EstimatedPlane, RaycastAlignment::Any));
                    ++rays, missed += any.empty();
                    const auto level = session.raycast(frame->raycastQuery({x, y}, RaycastTarget::EstimatedPlane, RaycastAlignment::Horizontal));
                    if (level.empty()) continue;
                    const Eigen::Matrix4f placed = frame->worldFromPlace.inverse() * level[0].worldTransform;
                    errors.push_back(std::abs(SimulatedScene::named(scene, SimulatedScene::Light::Plain)->distance(placed.col(3).head<3>())));
                    EXPECT_GT(placed(1, 1), 0.98f);
                    floating += errors.back() > 0.03f;
                }
        }
        ASSERT_GT(errors.size(), 20u) << scene;
        std::sort(errors.begin(), errors.end());
        EXPECT_LT(errors[errors.size() / 2], 0.0015f) << scene;
        EXPECT_LT(errors[errors.size() * 95 / 100], 0.01f) << scene;
        EXPECT_LE(floating, int(errors.size()) / 50) << scene;
        EXPECT_LT(missed, rays / 8) << scene;   // beyond the sensor's reach
    }
}

TEST(Raycast, WhatWasPlacedNeitherMovesNorTurnsWhileTheCameraWalksOn) {
    for (const char* name : {"room", "table", "corridor"}) {
        const auto scene = SimulatedScene::named(name, SimulatedScene::Light::Plain);
        struct Object {
            std::shared_ptr<TrackedRaycast> raycast;
            Eigen::Matrix4f first, now;
            int updates = 0;
        };
        std::vector<std::unique_ptr<Object>> objects;
        Session session(walk(name, 26), 3);
        session.run({.planeDetection = true}, {});
        int frames = 0;
        while (const FramePtr frame = session.next()) {
            if (++frames > 60 || frames % 6) continue;
            for (const float x : {0.3f, 0.5f, 0.7f}) {
                const auto query = frame->raycastQuery({x, 0.8f}, RaycastTarget::EstimatedPlane, RaycastAlignment::Horizontal);
                if (session.raycast(query).empty()) continue;
                objects.push_back(std::make_unique<Object>());
                objects.back()->raycast = session.trackedRaycast(query, [object = objects.back().get()](const std::vector<RaycastResult>& results) {
                    object->now = results.at(0).worldTransform;
                    if (!object->updates++) object->first = object->now;
                });
            }
        }
        ASSERT_GT(objects.size(), 3u) << name;
        int free = 0;
        for (const auto& object : objects) {
            ASSERT_GT(object->updates, 0);
            const Vector3f above = (session.currentFrame()->worldFromPlace.inverse() * object->first * Eigen::Vector4f(0, 0.05f, 0, 1)).head<3>();
            if (scene->distance(above) < 0.04f) continue;   // among other things, where no surface is even
            ++free;
            EXPECT_LT(object->updates, 10) << name;   // it doesn't tremble
            EXPECT_LT((object->now.col(3) - object->first.col(3)).norm(), 0.01f) << name;
            EXPECT_LT(Eigen::AngleAxisf(Eigen::Matrix3f((object->now * object->first.inverse()).topLeftCorner<3, 3>())).angle(), 0.01f) << name;
            const Vector3f onTop = (session.currentFrame()->worldFromPlace.inverse() * object->now * Eigen::Vector4f(0, 0.02f, 0, 1)).head<3>();
            EXPECT_NEAR(scene->distance(onTop), 0.02f, 0.01f) << name << " at " << onTop.transpose();   // inside solids it isn't exact
        }
        EXPECT_GT(free, 3) << name;
    }
}

TEST(Raycast, TakesASlopeForLevelUpToTenDegrees) {
    for (const auto& [degrees, level] : {std::pair{0.f, true}, {8.f, true}, {12.f, false}, {15.f, false}, {-15.f, false}}) {
        Session session(std::make_unique<Slope>(degrees), 1);
        session.run({.planeDetection = true, .depth = {.offset = Offset::None}}, {});
        const FramePtr frame = session.next();
        EXPECT_EQ(!session.raycast(frame->raycastQuery(middle, RaycastTarget::EstimatedPlane, RaycastAlignment::Horizontal)).empty(), level) << degrees;
        const auto any = session.raycast(frame->raycastQuery(middle, RaycastTarget::EstimatedPlane, RaycastAlignment::Any));
        ASSERT_EQ(any.size(), 1u);
        EXPECT_NEAR(std::acos(std::min(any[0].worldTransform(1, 1), 1.f)) * 180 / M_PI, std::abs(degrees), 0.2);
        EXPECT_EQ(any[0].anchor.has_value(), level);
        EXPECT_TRUE(session.raycast(frame->raycastQuery(middle, RaycastTarget::EstimatedPlane, RaycastAlignment::Vertical)).empty());
    }
}

TEST(PlaneAnchors, KeepTheirIdentityWhileTheyGrow) {
    struct Notes : SessionObserver {
        std::map<uint64_t, Anchor> known;
        void anchorAdded(const Anchor& anchor) override { EXPECT_TRUE(known.emplace(anchor.id, anchor).second); }
        void anchorUpdated(const Anchor& anchor) override { known.at(anchor.id) = anchor; }
        void anchorRemoved(const Anchor& anchor) override { EXPECT_EQ(known.erase(anchor.id), 1u); }
    } notes;
    Session session(walk("room", 15), 3);
    session.setObserver(&notes);
    session.run({.planeDetection = true}, {});
    std::optional<uint64_t> floor;
    while (session.next()) {
        const float height = session.currentFrame()->worldFromPlace(1, 3);
        for (const Anchor& anchor : session.anchors())
            if (anchor.plane->horizontal && std::abs(anchor.transform(1, 3) - height) < 0.015f) {
                EXPECT_EQ(floor.value_or(anchor.id), anchor.id);   // only one
                floor = anchor.id;
            }
    }
    ASSERT_TRUE(floor);
    EXPECT_GT(notes.known.at(*floor).plane->extent.minCoeff(), 3);
    EXPECT_EQ(notes.known.size(), session.anchors().size());
    session.run({.planeDetection = true}, {.removeExistingAnchors = true});
    EXPECT_TRUE(notes.known.empty());
}

TEST(SessionInterruption, EndsWhenThePlaceIsFoundAgain) {
    struct Notes : SessionObserver {
        std::string heard;
        void trackingChanged(const Frame& frame) override { heard += "lLrN"[int(frame.tracking)]; }
        void interrupted() override { heard += "("; }
        void interruptionEnded() override { heard += ")"; }
    } notes;
    Session session(walk("table", 12), 3);
    session.setObserver(&notes);
    session.run({}, {});
    for (int i = 0; i < 20; ++i) session.next();
    for (int i = 0; i < 2; ++i) session.interrupt();
    const Eigen::Matrix4f before = session.currentFrame()->worldFromPlace;
    for (int i = 0; i < 2; ++i) session.endInterruption();
    for (int i = 0; i < 30; ++i) session.next();
    EXPECT_EQ(notes.heard, "LN()rN");
    EXPECT_EQ(session.currentFrame()->worldFromPlace, before);
}

TEST(SessionTracking, SaysWhatItLacks) {
    /// Looks at the room, whirls around, then stands before the plain ceiling.
    struct Hands final : FrameSource {
        std::unique_ptr<FrameSource> source = simulatedSource({.scene = SimulatedScene::named("room"), .still = true});
        std::shared_ptr<const SimulatedScene> scene = SimulatedScene::named("room");
        int frames = 0;
        std::string place() const override { return "hands"; }
        std::optional<Moment> next() override {
            auto moment = source->next();
            if (++frames > 30) moment->placeFromCamera.topLeftCorner<3, 3>() = Eigen::AngleAxisf(0.3f * float(std::min(frames, 60)), Vector3f::UnitY()).toRotationMatrix();
            if (frames > 90) {
                moment->placeFromCamera.topLeftCorner<3, 3>() = Eigen::AngleAxisf(float(M_PI) / 2, Vector3f::UnitX()).toRotationMatrix();
                moment->placeFromCamera.block<3, 1>(0, 3) = Vector3f(1, scene->bounds().max().y() - 0.3f, 1);
            }
            struct Seen final : FrameContent {
                std::shared_ptr<const SimulatedScene> scene;
                Eigen::Matrix4f pose;
                bool hasColour() const override { return true; }
                Pixels8 colour(int width) const override { return SimulatedSensor(scene, {.width = width, .height = width * 3 / 4}).colour(pose); }
                std::optional<Depth> depth(const DepthReading&) const override { return SimulatedSensor(scene).depth(pose); }
            };
            auto seen = std::make_shared<Seen>();
            seen->scene = scene, seen->pose = moment->placeFromCamera;
            moment->content = seen;
            return moment;
        }
    };
    struct Notes : SessionObserver {
        std::string heard;
        void trackingChanged(const Frame& frame) override { heard += frame.tracking == Tracking::Normal ? "normal " : std::array{"initializing ", "motion ", "detail "}[size_t(frame.limit)]; }
    } notes;
    Session session(std::make_unique<Hands>(), 1);
    session.setObserver(&notes);
    session.run({.planeDetection = true}, {});
    for (int i = 0; i < 120; ++i) session.next();
    EXPECT_EQ(notes.heard, "initializing normal motion normal detail ");
}
