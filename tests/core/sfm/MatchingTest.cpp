/*
 * Covers the way from photographs to matches and the files that hold them. The nearest neighbour
 * search is compared with a plain search, match lists are filtered and joined, and the fundamental
 * matrix is recovered from spoiled correspondences. A rendered scan then runs through the whole of
 * feature detection and matching, where the true cameras judge the matches and the number of
 * threads may not change them. The prebundle and survey readers are fed good, cut and wrong files.
 */
#include "app/recording/SampleScan.h"
#include "core/base/Log.h"
#include "core/base/OutputFile.h"
#include "core/geometry/FrameLoader.h"
#include "core/geometry/PairsInView.h"
#include "core/sfm/CascadeHashing.h"
#include "core/sfm/Matching.h"
#include "core/sfm/NearestNeighbor.h"
#include "core/sfm/Prebundle.h"
#include "core/scene/Files.h"

#include <Eigen/Geometry>
#include <Eigen/LU>
#include <gtest/gtest.h>
#include <random>
#include <tbb/global_control.h>

using namespace sfm;
namespace fs = std::filesystem;

namespace {
struct MatchingOfViews : testing::Test {
    TemporaryFolder folder;
    LogSink sink = setLogSink([](std::string_view) {});
    ~MatchingOfViews() override { setLogSink(sink); }
    std::string path(const char* name) const { return folder.path() / name; }
};
using PrebundleFile = MatchingOfViews;
using SurveyFile = MatchingOfViews;

template <class T>
std::vector<T> randomDescriptors(std::mt19937& random, int count, int length, int low, int high) {
    std::vector<T> values(size_t(count) * size_t(length));
    for (T& value : values) value = T(low + int(random() % uint32_t(high - low + 1)));
    return values;
}

template <class T>
void expectNearestAsOneByOne(int length, int low, int high) {
    std::mt19937 random(5);
    // The sizes include a single element on either side and an empty second set, where the search
    // has nothing to find.
    for (auto [count_1, count_2] : {std::pair{150, 201}, {1, 70}, {64, 1}, {5, 0}}) {
        auto first = randomDescriptors<T>(random, count_1, length, low, high), second = randomDescriptors<T>(random, count_2, length, low, high);
        // Elements 40 to 42 become copies of 0 to 2, and the first query a copy of element 2. Its
        // best and second best are then equally near, which tests the order among equals.
        if (count_2 > 50) std::copy_n(second.begin(), 3 * length, second.begin() + 40 * length);   // equally near ones
        if (count_2 > 50) std::copy_n(second.begin() + 2 * length, length, first.begin());
        for (size_t processor = 0; processor < processorsToMatchWith(); ++processor) {
            std::vector<NearestTwo> nearest_1, nearest_2;
            findNearestBothWays(first.data(), count_1, second.data(), count_2, length, &nearest_1, &nearest_2, processor);
            auto expectSame = [&](const std::vector<T>& queries, const std::vector<T>& elements, int count, const std::vector<NearestTwo>& nearest) {
                for (size_t i = 0; i < nearest.size(); ++i) {
                    typename NearestNeighbor<T>::Result result;
                    NearestNeighbor<T>{length, count, elements.data()}.find(&queries[i * size_t(length)], &result);
                    // The search works with products, where larger is nearer, so they are turned
                    // into distances before comparing.
                    ASSERT_EQ(NearestNeighbor<T>::distance(nearest[i].best_product), result.best_distance) << processor << " " << i;
                    ASSERT_EQ(NearestNeighbor<T>::distance(nearest[i].second_product), result.second_distance) << processor << " " << i;
                    // Without a positive product the two searches need not name the same element,
                    // so the index is left out.
                    if (nearest[i].best_product > 0) { ASSERT_EQ(nearest[i].best_index, result.best_index) << processor << " " << i; }
                }
            };
            expectSame(first, second, count_2, nearest_1);
            expectSame(second, first, count_1, nearest_2);
        }
    }
}
}

TEST(NearestNeighbors, AreThoseFoundOneByOne) {
    expectNearestAsOneByOne<uint16_t>(128, 0, 30);
    expectNearestAsOneByOne<uint16_t>(4, 0, 180);       // products beyond 16 bits, values beyond 7
    expectNearestAsOneByOne<int16_t>(64, -40, 40);
    expectNearestAsOneByOne<int16_t>(4, -127, 127);
}

TEST(NearestNeighbors, OfEqualOnesTheLaterIsBetter) {
    const uint16_t elements[] = {1, 0, 3, 0, 3, 0}, query[] = {10, 0};
    NearestNeighbor<uint16_t>::Result result;
    // The products are 10, 30 and 30. Element 2 equals the best so far and takes its place, and
    // element 1 becomes the second.
    NearestNeighbor<uint16_t>{2, 3, elements}.find(query, &result);
    EXPECT_EQ(result.best_index, 2);
    EXPECT_EQ(result.second_index, 1);
    // The expected distances fit 2 * (255 * 255 - product) here and 2 * (127 * 127 - product) for
    // signed values, held at 0 for large products. A negative product counts as 0: 2 * 16129 =
    // 32258.
    EXPECT_EQ(NearestNeighbor<uint16_t>::distance(70000), 0);
    EXPECT_EQ(NearestNeighbor<uint16_t>::distance(32258), 65534);
    EXPECT_EQ(NearestNeighbor<int16_t>::distance(17000), 0);
    EXPECT_EQ(NearestNeighbor<int16_t>::distance(-5), 32258);
}

TEST(MatchingResults, KeepOnlyWhatBothSidesSay) {
    MatchingResult matches{{1, -1, 0}, {2, 0}};
    EXPECT_EQ(count_consistent_matches(matches), 2);
    // Feature 1 also claims partner 1, but that one points back to feature 0, so the claim becomes
    // -1.
    matches = {{1, 1, 0}, {2, 0}};
    remove_inconsistent_matches(&matches);
    EXPECT_EQ(matches.matches_1_to_2, (std::vector{1, -1, 0}));
    MatchingResult combined;
    // SURF numbers move up by the count of SIFT features in the view they point into. The SURF
    // match 1 to 1 becomes 3 to 2, as there are two SIFT features in the first view and one in the
    // second; -1 stays.
    combine_matching_results({{0, -1}, {0}}, {{-1, 1}, {-1, 1, -1}}, &combined);
    EXPECT_EQ(combined.matches_1_to_2, (std::vector{0, -1, -1, 2}));   // one SIFT feature in the second view
    EXPECT_EQ(combined.matches_2_to_1, (std::vector{0, -1, 3, -1}));
}

TEST(Fundamental, IsFoundAmongWrongMatches) {
    std::mt19937 random(1);
    std::uniform_real_distribution<double> place(-1, 1);
    CameraPose truth;
    truth.R = Eigen::AngleAxisd(0.3, Eigen::Vector3d(1, 2, 0.5).normalized()).matrix();
    truth.t = Eigen::Vector3d(0.9, -0.2, 0.3).normalized();
    std::vector<Correspondence2D2D> correspondences;
    std::vector<int> right;
    for (int i = 0; i < 300; ++i) {
        const Eigen::Vector3d point(place(random), place(random), 4 + place(random));
        correspondences.push_back({point.hnormalized(), (truth.R * point + truth.t).hnormalized()});
        if (i % 3 == 0) correspondences.back().p2 = {place(random), place(random)};
        else right.push_back(i);
    }
    RansacFundamental::Result first, second;
    const RansacFundamental ransac({});
    ransac.estimate(correspondences, 7, &first), ransac.estimate(correspondences, 7, &second);
    EXPECT_EQ(first.inliers, second.inliers);
    // std::includes needs both lists in ascending order. `right` is built that way, so the inliers
    // must be sorted as well.
    EXPECT_TRUE(std::includes(first.inliers.begin(), first.inliers.end(), right.begin(), right.end()));
    // A random partner can lie near its epipolar line by chance, so a few of the 100 wrong ones
    // are let through.
    EXPECT_LT(first.inliers.size(), right.size() + 10);
    EXPECT_NEAR(first.fundamental.determinant(), 0, 1e-12);

    std::vector<Correspondence2D2D> inliers;
    // The points are already in camera coordinates, without a lens matrix, so the fundamental
    // matrix fitted to them is the essential one.
    for (int i : right) inliers.push_back(correspondences[size_t(i)]);
    Eigen::Matrix3d essential;
    fundamental_least_squares(inliers, &essential);
    enforce_fundamental_constraints(&essential);
    std::vector<CameraPose> poses;
    pose_from_essential(essential, &poses);
    // An essential matrix fits four combinations of rotation and translation, and one must be the
    // truth. It says nothing about length, which is why the true translation was normalised.
    ASSERT_EQ(poses.size(), 4u);
    EXPECT_TRUE(std::any_of(poses.begin(), poses.end(), [&](auto& pose) { return pose.R.isApprox(truth.R, 1e-6) && pose.t.isApprox(truth.t, 1e-6); }));

    EXPECT_THROW(pose_from_essential(Eigen::Matrix3d::Constant(NAN), &poses), std::runtime_error);
    // The linear solution needs eight correspondences.
    inliers.resize(7);
    EXPECT_THROW(fundamental_least_squares(inliers, &essential), std::invalid_argument);
    EXPECT_THROW(ransac.estimate(inliers, 0, &first), std::invalid_argument);
}

// Photographs of a table: what matches must agree with the true cameras, on any number of cores.
TEST_F(MatchingOfViews, ShowTheSamePoints) {
    SampleScan sample;
    sample.scene = "table", sample.frames = 24;
    sample.sensor.width = 640, sample.sensor.height = 480;
    const std::string scan = path("scan"), place = path("scene");
    ASSERT_TRUE(sample.write(scan));
    const auto frames = LoadAll(scan, scan, scan, true);
    ASSERT_EQ(make_scene(scan, place).value(), frames.size());
    ASSERT_TRUE(writeFile(path("scene/views/view_0001/original.jpg"), "no picture"));            // each costs its own view
    ASSERT_TRUE(writeJpeg(path("scene/views/view_0002/original.jpg"), Pixels8(9, 9, 3, 100)));
    const auto scene = zol::Scene::load(place);

    const std::vector<ImagePair> pairs = pairsInView(frames);
    ViewportList viewports;
    PairwiseMatching matching;
    ReconstructionSettings settings;
    features_and_matching(*scene, pairs, settings, viewports, matching);
    // Views without a usable picture keep their place, so view numbers go on matching the frames.
    ASSERT_EQ(viewports.size(), frames.size());
    ASSERT_GE(matching.size(), 4u);
    // Brings the true intrinsics into the units of the feature positions: the origin moves to the
    // middle of the picture and the image width becomes 1. At 640 pixels the middle is 319.5, and
    // pixel 0 lies at -0.499.
    auto lens = [&](int view) {
        const Camera2& camera = frames[size_t(view)].camera;
        Eigen::Matrix3d K = camera.intrinsics.cast<double>();
        K.topRightCorner<2, 1>() -= Eigen::Vector2d(camera.imageWidth - 1., camera.imageHeight - 1.) / 2;
        K.topRows<2>() /= camera.imageWidth;
        return K;
    };
    size_t right = 0, all = 0;
    for (const auto& [i, j, matches] : matching) {
        EXPECT_GT(i, j);
        EXPECT_TRUE(i != 1 && j != 1 && i != 2 && j != 2);
        const Eigen::Matrix4d jFromI = (frames[size_t(j)].camera.imagePose.inverse() * frames[size_t(i)].camera.imagePose).cast<double>();
        const Eigen::Vector3d t = jFromI.topRightCorner<3, 1>();
        Eigen::Matrix3d cross;
        cross << 0, -t.z(), t.y(), t.z(), 0, -t.x(), -t.y(), t.x(), 0;
        // Built so that a point in view i, carried through F, gives the line in view j on which
        // its partner must lie.
        const Eigen::Matrix3d F = lens(j).inverse().transpose() * cross * jFromI.topLeftCorner<3, 3>() * lens(i).inverse();
        for (auto [f, g] : matches) {
            const Correspondence2D2D match{viewports[size_t(i)].features.positions[size_t(f)].cast<double>(), viewports[size_t(j)].features.positions[size_t(g)].cast<double>()};
            // The Sampson distance is squared, hence the squared limit; 0.0015 of 640 pixels is
            // just under one pixel.
            right += sampson_distance(F, match) < 0.0015 * 0.0015, ++all;
        }
    }
    EXPECT_GT(double(right), 0.9 * double(all));

    // Saved before the second run, which writes into the same two lists.
    save_prebundle_to_file(viewports, matching, path("eight.sfm"));
    {
        // The limit of one thread lasts until the end of this block.
        const tbb::global_control one(tbb::global_control::max_allowed_parallelism, 1);
        features_and_matching(*scene, pairs, settings, viewports, matching);
    }
    save_prebundle_to_file(viewports, matching, path("one.sfm"));
    EXPECT_EQ(*readFile(path("eight.sfm")), *readFile(path("one.sfm")));

    settings.cascade_hashing = true, settings.matching_window = 1;
    PairwiseMatching quick;
    features_and_matching(*scene, pairs, settings, viewports, quick);
    ASSERT_FALSE(quick.empty());
    for (const auto& pair : quick) {
        EXPECT_EQ(pair.view_1_id, pair.view_2_id + 1);
        // The quick search may miss matches, so it has to find more than half of the full
        // search's, and only where that has over 50.
        auto full = std::find_if(matching.begin(), matching.end(), [&](auto& other) { return other.view_1_id == pair.view_1_id && other.view_2_id == pair.view_2_id; });
        const size_t possible = full == matching.end() ? 0 : full->matches.size();
        if (possible > 50) { EXPECT_GT(pair.matches.size(), possible / 2); }
    }
}

TEST_F(PrebundleFile, GoesRoundAndNothingLess) {
    // The targets start with other contents, so loading has to replace and not append. View 1
    // stays without features to show that empty views survive.
    ViewportList viewports(3), read(1);
    viewports[0].features.positions = {{0.1f, 0.2f}, {-0.3f, 0}}, viewports[0].features.colors = {{1, 2, 3}, {4, 5, 6}};
    viewports[2].features.positions = {{0.5f, 0.5f}}, viewports[2].features.colors = {{255, 0, 9}};
    PairwiseMatching matching{{2, 0, {{0, 1}}}}, readMatching{{7, 7, {}}};
    save_prebundle_to_file(viewports, matching, path("prebundle.sfm"));
    load_prebundle_from_file(path("prebundle.sfm"), read, readMatching);
    ASSERT_EQ(read.size(), 3u);
    EXPECT_EQ(read[0].features.positions, viewports[0].features.positions);
    EXPECT_EQ(read[2].features.colors, viewports[2].features.colors);
    EXPECT_EQ(readMatching, matching);

    const std::string whole = *readFile(path("prebundle.sfm"));
    // Each shorter beginning of the file, the empty one included, has to be refused.
    for (size_t size = 0; size < whole.size(); ++size) {
        ASSERT_TRUE(writeFile(path("cut.sfm"), whole.substr(0, size)));
        EXPECT_ANY_THROW(load_prebundle_from_file(path("cut.sfm"), read, readMatching)) << size;
    }
    EXPECT_EQ(readMatching, matching);   // untouched
    // View 3 of three, a negative view, feature 1 where view 2 has just one, and a negative
    // feature. Saving writes them as they are; loading has to refuse them.
    for (const PairwiseMatching& wrong : {PairwiseMatching{{3, 0, {}}}, {{2, -1, {}}}, {{2, 0, {{1, 0}}}}, {{2, 0, {{0, -1}}}}}) {
        save_prebundle_to_file(viewports, wrong, path("wrong.sfm"));
        EXPECT_THROW(load_prebundle_from_file(path("wrong.sfm"), read, readMatching), util::Exception);
    }
}

TEST_F(SurveyFile, TellsWhatIsWrong) {
    // Gives the error's text or the number of points, so good and bad files are checked alike.
    auto reason = [&](const std::string& text) -> std::string {
        EXPECT_TRUE(writeFile(path("survey"), text));
        std::vector<SurveyPoint> points;
        try { load_survey_from_file(path("survey"), points); } catch (const std::exception& error) { return error.what(); }
        return std::to_string(points.size()) + " points";
    };
    // The header counts points and observations. The points follow, then the observations, each
    // beginning with the number of its point.
    EXPECT_EQ(reason("ZOL_SURVEY\n1 2\n0.5 1 2\n0 3 0.01 -0.02\n0 7 0.11 0.05\n"), "1 points");
    EXPECT_EQ(reason("ZOL_SURVEY\n0 0"), "0 points");
    EXPECT_EQ(reason("ZOL_SURVEYS\n0 0"), "Invalid survey file signature");
    EXPECT_EQ(reason("ZOL_SURVEY\n2 two"), "Invalid survey file header");
    EXPECT_EQ(reason("ZOL_SURVEY\n1 0\n1 red 2\n"), "Parsing error");
    // A huge count with one point behind it must end at the missing data, not in an attempt to
    // reserve room for all.
    EXPECT_EQ(reason("ZOL_SURVEY\n4000000000 0\n1 1 2\n"), "Parsing error");
    // With one point in the file 0 is the sole valid number, so both neighbours are tried.
    for (const char* id : {"1", "-1"}) EXPECT_EQ(reason(std::string("ZOL_SURVEY\n1 1\n0 0 0\n") + id + " 0 0 0\n"), "Invalid survey point id");
}
