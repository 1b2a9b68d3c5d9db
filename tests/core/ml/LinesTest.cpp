/*
 * Tests the way from lines in photographs to lines in space: detection, lifting onto depth or a
 * mesh, and merging. Tests of whole scans write a simulated one into a temporary folder and run
 * detectLinesForProject on it, then compare the result with the known scene or with an earlier
 * run. The others hand single steps geometry whose answer can be worked out by hand.
 */
#include "app/recording/SampleScan.h"
#include "core/base/OutputFile.h"
#include "core/geometry/FrameLoader.h"
#include "core/geometry/PoseFiles.h"
#include "core/ml/Lines3d.h"
#include "core/ml/ScanLines.h"

#include <Eigen/Geometry>
#include <gtest/gtest.h>

using namespace ml;
using Eigen::Vector2f, Eigen::Vector3d, Eigen::Vector3f;
namespace fs = std::filesystem;

namespace {
ScoredSegment segment(Vector3d start, Vector3d end, float score = 0.5f) { return {score, start, end}; }

/// At the origin, looking along z.
Camera2 cameraOf(uint32_t width, uint32_t height) {
    Camera2 camera;
    // The focal length equals the width, so a pixel u lies at x = (u / width - 0.5) * depth. At
    // 400 pixels and 1 m, one pixel is 2.5 mm wide.
    camera.intrinsics << float(width), 0, float(width) / 2, 0, float(width), float(height) / 2, 0, 0, 1;
    camera.setImageSize(width, height);
    return camera;
}

struct Edge {
    const char* name;
    Vector3f from, to;
};

/// Edges of the simulated room, measured in its description.
std::vector<Edge> roomEdges() {
    std::vector<Edge> edges;
    const Eigen::AngleAxisf turn(8 * float(M_PI) / 180, Vector3f::UnitY());
    const Vector3f corners[] = {{-0.46f, 0.418f, -0.27f}, {0.46f, 0.418f, -0.27f}, {0.46f, 0.418f, 0.27f}, {-0.46f, 0.418f, 0.27f}};
    // Turns the corner with the table before moving it, since the turn is about the origin. The
    // index wraps so that the fourth edge leads from corner 3 back to corner 0.
    auto corner = [&](int i) { return Vector3f(turn * corners[i % 4] + Vector3f(-0.15f, 0, 0)); };
    for (int i = 0; i < 4; ++i) edges.push_back({"table top", corner(i), corner(i + 1)});
    for (int i = 0; i < 5; ++i) edges.push_back({"shelf board", {-1.705f, 0.05f + 0.4f * float(i), 0.06f}, {-1.705f, 0.05f + 0.4f * float(i), 1.18f}});
    for (float z : {0.047f, 1.193f}) edges.push_back({"shelf side", {-1.705f, 0, z}, {-1.705f, 1.72f, z}});
    for (float x : {0.59f, 1.51f}) edges.push_back({"door side", {x, 0, 2}, {x, 2.04f, 2}});
    edges.push_back({"door top", {0.59f, 2.04f, 2}, {1.51f, 2.04f, 2}});
    for (float y : {0.83f, 2.07f}) edges.push_back({"window, level", {2, y, -1.03f}, {2, y, 0.13f}});
    for (float z : {-1.03f, 0.13f}) edges.push_back({"window, upright", {2, 0.83f, z}, {2, 2.07f, z}});
    for (float y : {1.54f, 2.06f}) edges.push_back({"picture", {-0.77f, y, -2.02f}, {0.07f, y, -2.02f}});
    return edges;
}

/// Whether a line follows at least half of the edge, no farther than 4 cm from it.
bool shows(const Line3d& line, const Edge& edge) {
    const float length = (edge.to - edge.from).norm();
    const Eigen::ParametrizedLine<float, 3> along = Eigen::ParametrizedLine<float, 3>::Through(edge.from, edge.to);
    // These are distances to the endless line through the edge. How much of the edge itself is
    // covered is decided below.
    if (along.distance(line.start) > 0.04f || along.distance(line.end) > 0.04f) return false;
    // Positions along the edge in metres from its start. Taking their minimum and maximum makes
    // the direction of the line irrelevant, and the limits cut off what sticks out. For an edge of
    // 1 m and a line from 0.7 to -0.2, the covered part is 0.7 - 0 = 0.7, more than half.
    const float a = along.direction().dot(line.start - edge.from), b = along.direction().dot(line.end - edge.from);
    return std::min(std::max(a, b), length) - std::max(std::min(a, b), 0.f) > length / 2;
}
}

TEST(Lines, FollowTheEdgesOfTheRoom) {
    TemporaryFolder folder;
    SampleScan sample;
    // 24 frames give the room enough views for the counts expected below.
    sample.frames = 24, sample.photographEvery = 1, sample.light = ar::SimulatedScene::Light::Plain;
    ASSERT_TRUE(sample.write(folder.path() / "room"));
    const auto scene = ar::SimulatedScene::named("room", sample.light);
    LineSearch search{.hasDepthOffset = true};
    const auto each = detectLinesForProject(folder.path() / "room", search);
    ASSERT_TRUE(each) << each.reason();
    size_t near = 0;
    for (const Line3d& line : *each) {
        EXPECT_GE(line.score, search.scoreThreshold);
        bool all = true;
        // Walks along the line in twentieths. A single place 2 cm or more from a surface keeps the
        // line from counting as near, so one that spans a gap between two objects fails even if
        // its ends are right.
        for (float t = 0; t <= 1; t += 0.05f) all &= std::abs(scene->distance(line.start + t * (line.end - line.start))) < 0.02f;
        near += all;
    }
    EXPECT_GT(each->size(), 300u);
    // At least nine tenths, written with whole numbers to avoid a division.
    EXPECT_GE(near * 10, each->size() * 9);

    size_t found = 0;
    for (const Edge& edge : roomEdges()) {
        const bool seen = std::any_of(each->begin(), each->end(), [&](const Line3d& line) { return shows(line, edge); });
        found += seen;
        // A missed edge only gets printed, because the test asks for 12 of the 20 edges and not
        // for particular ones.
        if (!seen) std::printf("not found: %s\n", edge.name);
    }
    EXPECT_GE(found, 12u);

    // The same scan with the same settings otherwise, so that the two counts can be compared.
    // Merging has to leave fewer than half of the lines.
    search.mergeLines = true;
    const auto merged = detectLinesForProject(folder.path() / "room", search);
    ASSERT_TRUE(merged);
    EXPECT_LT(merged->size() * 2, each->size());
}

TEST(Lines, LieOnTheSurfaceWhereDepthIsKnown) {
    // A wall 2 m away, the left half 1 m nearer. Depth is a quarter as fine as the photograph.
    const Camera2 camera = cameraOf(400, 300);
    // One depth pixel covers 4 x 4 pixels of the photograph. The near half fills depth columns 0
    // to 49, which are columns 0 to 199 there, so the step lies at column 200.
    PixelsF depth(100, 75, 1, 2.f);
    for (int y = 0; y < 75; ++y)
        for (int x = 0; x < 50; ++x) depth.at(x, y) = 1;
    // Each case gives a line in pixels, the share of it that depth should bear out and the depth
    // at which both ends should land. The last one starts and ends 3 pixels outside the 300 rows
    // and must still be borne out in full.
    struct Case {
        const char* name;
        Vector2f start, end;
        double support;
        float metres;
    } cases[] = {
        {"far", {250, 20}, {250, 280}, 1, 2},
        {"on the step, which belongs to the near part", {200, 20}, {200, 280}, 1, 1},
        {"beyond the picture", {398, -3}, {398, 303}, 1, 2},
    };
    for (const Case& c : cases) {
        SCOPED_TRACE(c.name);
        double support = 0;
        const ScoredSegment lifted = lift_line_to_3d({c.start, c.end, 0.7f, (c.end - c.start).norm()}, camera, depth, support);
        EXPECT_EQ(support, c.support);
        EXPECT_LT((lifted.start - camera.unproject(c.start, c.metres).cast<double>()).norm(), 1e-4);
        EXPECT_LT((lifted.end - camera.unproject(c.end, c.metres).cast<double>()).norm(), 1e-4);
    }

    // What looks like one line is an edge of the near part and a shorter one of the far part.
    double borneOut = 0;
    // The near part reaches from column 5 to 200, 195 of 315 pixels or about 0.62. The exact 0.6
    // expected below therefore depends on how finely the line is sampled.
    const ScoredSegment near = lift_line_to_3d({{5, 150}, {320, 150}, 0.7f, 315}, camera, depth, borneOut);
    EXPECT_EQ(borneOut, 0.6);
    EXPECT_LT((near.start - camera.unproject({5, 150}, 1).cast<double>()).norm(), 1e-4);
    // The end may miss the step by 0.1 m, which is 40 pixels at this distance, while the start has
    // to be exact.
    EXPECT_LT((near.end - camera.unproject({200, 150}, 1).cast<double>()).norm(), 0.1);

    // Missing depth is no surface at the camera.
    const DetectedLine line{{250, 20}, {250, 280}, 0.7f, 260};
    // Starts at 1 so that the expected 0 can only come from the call.
    double support = 1;
    lift_line_to_3d(line, camera, PixelsF(100, 75), support);
    EXPECT_EQ(support, 0);
    PixelsF upper = depth;
    // Clears depth rows 38 to 74, which are rows 152 and below in the photograph. The line from
    // row 20 to 280 has its middle at 150, so about half of it keeps its depth.
    std::fill(upper.data.begin() + 100 * 38, upper.data.end(), 0.f);
    const ScoredSegment half = lift_line_to_3d(line, camera, upper, support);
    EXPECT_EQ(support, 0.5);
    // The end lies where depth is missing, so its 2 m have to be carried on from the known half.
    EXPECT_NEAR(half.end.z(), 2, 1e-4);
    EXPECT_NEAR(sample_depth({250, 150}, camera, upper)->z(), 2, 1e-5);   // a known pixel beside missing ones
    // Row 170 falls on depth row 42, well inside the missing part, so there is no neighbour to
    // borrow from.
    EXPECT_FALSE(sample_depth({250, 170}, camera, upper));
}

TEST(Lines, OverlapWhenNearlyParallelAndNear) {
    // A segment from the y axis, turned within a plane of constant y. The offset is at right
    // angles to that plane, so angle and distance can be varied separately.
    auto turned = [](double degrees, double length, double away) {
        const double angle = degrees * M_PI / 180;
        return segment({0, away, 0}, {length * std::cos(angle), away, length * std::sin(angle)});
    };
    // The values enclose the limits from both sides. The distance limit lies between 0.09 and 0.11
    // m. The angle limit falls with length from 5° by 1.25° for each metre: 3.75° at 1 m and 1° at
    // 3.2 m. At 8 m this would be negative, yet 0.9° has to pass, so the limit has a lower bound.
    const struct { double degrees, length, away; bool overlap; } cases[] = {
        {0, 1, 0.09, true}, {0, 1, 0.11, false}, {180, 1, 0.05, true},
        {3.7, 1, 0, true}, {3.8, 1, 0, false},         // 5 - 1.25
        {0.9, 3.2, 0, true}, {1.1, 3.2, 0, false}, {0.9, 8, 0, true},
        {4.8, 0.01, 0, true}, {5.1, 0.01, 0, false},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(testing::Message() << c.degrees << "°, " << c.length << " m, " << c.away << " m away");
        EXPECT_EQ(is_overlapping(turned(0, c.length, 0), turned(c.degrees, c.length, c.away)), c.overlap);
        // The answer must not depend on the order of the two segments.
        EXPECT_EQ(is_overlapping(turned(c.degrees, c.length, c.away), turned(0, c.length, 0)), c.overlap);
    }
    // In one line but with a gap of 0.2 m, so direction and distance alone aren't enough.
    EXPECT_FALSE(is_overlapping(segment({0, 0, 0}, {1, 0, 0}), segment({1.2, 0, 0}, {2, 0, 0})));
}

TEST(Lines, MergeIntoTheirWholeExtent) {
    // The second runs the other way, from x = 1.5 back to 0.5. Together they reach from 0 to 1.5,
    // and the result takes the two outermost ends as they are, y = 0.01 included, along with the
    // higher score.
    const ScoredSegment a = segment({0, 0, 0}, {1, 0, 0}, 0.6f), b = segment({1.5, 0.01, 0}, {0.5, 0.01, 0}, 0.9f);
    ScoredSegment both = merge_segments(a, b);
    EXPECT_EQ(both.score, 0.9f);
    EXPECT_EQ(both.start, a.start);
    EXPECT_EQ(both.end, b.start);
    // The same segment reversed adds no length, and the direction of the first argument is kept.
    both = merge_segments(a, segment(a.end, a.start));
    EXPECT_EQ(both.start, a.start);
    EXPECT_EQ(both.end, a.end);
    // Segments without length have no direction to measure along, but the result must still span
    // the 5 cm between them.
    const ScoredSegment points = merge_segments(segment({1, 1, 1}, {1, 1, 1}), segment({1, 1.05, 1}, {1, 1.05, 1}));
    EXPECT_NEAR(points.length(), 0.05, 1e-9);

    // Four parts of an edge. The first reaches the second only once it has met the fourth, so two groups are left for the next pass.
    const std::vector<ScoredSegment> parts{segment({0, 0, 0}, {1, 0, 0}), segment({2, 0, 0}, {3, 0, 0}), segment({2.5, 0, 0}, {4, 0, 0}),
                                           segment({0.9, 0, 0}, {2.05, 0, 0}), segment({0, 1, 0}, {1, 1, 0})};
    // The first pass leaves 0 to 2.05, 2 to 4 and the separate segment at y = 1. The second joins
    // the former two at their overlap of 0.05 into 0 to 4.
    const auto once = merge_segments(parts), twice = merge_segments(once);
    ASSERT_EQ(once.size(), 3u);
    ASSERT_EQ(twice.size(), 2u);
    EXPECT_EQ(twice[0].length(), 4);
    EXPECT_EQ(twice[1].start, parts[4].start);
    EXPECT_TRUE(merge_segments(std::vector<ScoredSegment>()).empty());
}

TEST(Lines, AreFoundWithThePosesInUse) {
    TemporaryFolder folder;
    SampleScan sample = SampleScan::small("room");
    sample.frames = 3, sample.photographEvery = 1;
    ASSERT_TRUE(sample.write(folder.path()));
    // The result with the recorded poses, against which the later runs are measured.
    const auto recorded = detectLinesForProject(folder.path(), {});
    ASSERT_TRUE(recorded && !recorded->empty());
    std::vector<FrameData> frames = LoadAll(folder.path());
    const Eigen::Affine3f lift(Eigen::Translation3f(0, 1, 0));
    // Multiplying from the left moves the camera by 1 m in the world, not along its own axes.
    // Lines found with the new poses must move by the same amount.
    for (FrameData& frame : frames) frame.camera.setImagePose(lift * frame.camera.imagePose);
    ASSERT_TRUE(SaveFramesWithPoses(frames, folder.path() / "optimized_poses"));
    // The order matters: the second round deletes the records of the frames, which the first still
    // needs.
    for (const bool frontCamera : {false, true}) {   // which has no other records
        for (const FrameData& frame : frames)
            if (frontCamera) fs::remove(frame.jsonPath);
        const auto lines = detectLinesForProject(folder.path(), {});
        ASSERT_TRUE(lines) << lines.reason();
        // Pictures and depth are unchanged, so the same lines must come out in the same order.
        // This is what makes comparing the first of each meaningful.
        ASSERT_EQ(lines->size(), recorded->size());
        EXPECT_LT((lines->front().start - lift * recorded->front().start).norm(), 0.001f);
    }
}

TEST(Lines, ScansWithoutWhatIsNeededSayWhy) {
    TemporaryFolder folder;
    const fs::path scan = folder.path() / "table";
    SampleScan sample = SampleScan::small();
    sample.frames = 3, sample.photographEvery = 1;
    ASSERT_TRUE(sample.write(scan));
    // The scan is still complete here, so only the network can be the reason. Each later step
    // takes away or adds one thing and relies on the state left by those before.
    EXPECT_EQ(detectLinesForProject(scan, {.network = folder.path() / "none.onnx"}).reason(), "The network \"none.onnx\" is missing");
    for (int i = 0; i < 3; ++i) fs::remove(scan / ("depth_0000" + std::to_string(i) + ".png"));
    EXPECT_EQ(detectLinesForProject(scan, {}).reason(), "The scan has neither depth images nor a mesh, which tell where lines lie");
    LineSearch search;
    // A mesh handed over in the search stands in for the depth images just deleted.
    ASSERT_TRUE(simple_obj_load((scan / "export.obj").c_str(), search.mesh));
    EXPECT_TRUE(detectLinesForProject(scan, search));
    Job cancelled;
    // Cancelled before the search begins, with input that has just succeeded, so no other reason
    // can come up.
    cancelled.cancel();
    EXPECT_EQ(detectLinesForProject(scan, search, cancelled).reason(), "Cancelled");
    // The mesh is still there, but none of the three photographs can be decoded any more.
    for (int i = 0; i < 3; ++i) ASSERT_TRUE(writeFile(scan / ("frame_0000" + std::to_string(i) + ".jpg"), "damaged"));
    EXPECT_FALSE(detectLinesForProject(scan, search));
}

TEST(LineDetector, FindsTheSidesOfARectangleInThePhotographsPixels) {
    auto detector = LineDetector::setupModel();
    ASSERT_TRUE(detector) << detector.reason();
    // A square picture and a wider one of another size, so that results left in the network's own
    // pixels or scaled alike in both directions would miss the corners.
    for (auto [width, height] : {std::pair{512, 512}, {960, 720}}) {
        Pixels8 picture(width, height, 3, 60);
        const int left = width / 4, right = width * 3 / 4, top = height / 4, bottom = height * 3 / 4;
        // Both pointers refer to the first channel, so this fills all three channels of columns
        // left to right - 1.
        for (int y = top; y < bottom; ++y) std::fill(&picture.at(left, y), &picture.at(right, y), uint8_t(220));
        const auto lines = detector->detectLinesInImage(picture);
        ASSERT_TRUE(lines);
        // The number is the same for both pictures, so the score has to tell real lines from the
        // rest.
        EXPECT_EQ(lines->size(), 200u);
        for (auto [from, to] : {std::pair{Vector2f(left, top), Vector2f(right, top)}, {Vector2f(left, bottom), Vector2f(right, bottom)},
                                {Vector2f(left, top), Vector2f(left, bottom)}, {Vector2f(right, top), Vector2f(right, bottom)}}) {
            // 8 pixels for a width of 512 and 15 for 960, so the tolerance grows with the picture.
            const float near = float(width) / 64;
            EXPECT_TRUE(std::any_of(lines->begin(), lines->end(), [&, from = from, to = to](const DetectedLine& line) {
                // Adds up the distances of both ends and takes the better of the two directions,
                // since a line may be found from either end.
                return line.score > 0.5f && std::min((line.start - from).norm() + (line.end - to).norm(), (line.start - to).norm() + (line.end - from).norm()) < 2 * near;
            })) << width << ": " << from.transpose() << " to " << to.transpose();
        }
    }
    // A picture with a single channel is refused.
    EXPECT_FALSE(detector->detectLinesInImage(Pixels8(100, 100, 1)));
}

TEST(LineDetector, DrawsWhatItFindsInAPhotographOfTheRoom) {
    TemporaryFolder folder;
    const auto scene = ar::SimulatedScene::named("room", ar::SimulatedScene::Light::Plain);
    const Pixels8 photograph = ar::SimulatedSensor(scene, {.width = 960, .height = 720}).colour(scene->handheldPose(0));
    ASSERT_TRUE(writeJpeg(folder.path() / "example2.jpg", photograph));
    auto detector = LineDetector::setupModel();
    ASSERT_TRUE(detector);
    // Leaves its drawing as line_viz.jpg in the folder given last and returns a count, which is
    // why that file is read back below.
    const auto drawn = testModel(*detector, folder.path() / "example2.jpg", folder.path());
    ASSERT_TRUE(drawn) << drawn.reason();
    EXPECT_GT(*drawn, 10u);
    const auto picture = readImage(folder.path() / "line_viz.jpg");
    ASSERT_TRUE(picture);
    // The drawing must have the size of the photograph, not that of the network's input.
    EXPECT_EQ(picture->width, photograph.width);
    EXPECT_FALSE(testModel(*detector, folder.path() / "none.jpg", folder.path()));
}
