/*
 * Holds the geometric solvers against scenes whose answer is known. Correspondences are computed
 * from a true homography or true cameras, some are replaced by random ones, and the robust
 * estimators must still recover the truth. Triangulation gets spoiled observations and must name
 * them. Too little or degenerate input has to end in an exception or an empty answer.
 */
#include "core/sfm/Homography.h"
#include "core/sfm/PoseP3P.h"
#include "core/sfm/Triangulate.h"
#include "tests/core/sfm/KnownScene.h"

#include <Eigen/LU>
#include <gtest/gtest.h>

using namespace sfm;

TEST(Homography, IsFoundAmongWrongMatches) {
    // Eigen's Random() draws from std::rand, so the seed makes the matches the same in each run.
    std::srand(2);
    Eigen::Matrix3d truth;
    truth << 1.1, 0.1, 0.05, -0.08, 0.95, -0.02, 0.1, -0.2, 1;
    std::vector<Correspondence2D2D> matches;
    for (int i = 0; i < 100; ++i) {
        const Eigen::Vector2d p1 = Eigen::Vector2d::Random() / 2;
        // Multiples of 3 get a random partner: 34 of the 100 are wrong and 66 right. A wrong one
        // may fit by chance, so 66 is a lower bound below.
        matches.push_back({p1, i % 3 ? Eigen::Vector2d((truth * p1.homogeneous()).hnormalized()) : Eigen::Vector2d(Eigen::Vector2d::Random() / 2)});
    }
    const auto found = RansacHomography({}).estimate(matches, 1);
    EXPECT_GE(found.inliers.size(), 66u);
    EXPECT_LT((found.homography - truth).norm(), 1e-9);
    EXPECT_EQ(RansacHomography({}).estimate(matches, 1).homography, found.homography);

    matches.resize(3);
    EXPECT_THROW(RansacHomography({}).estimate(matches, 1), std::invalid_argument);
    EXPECT_THROW(homography_dlt(matches), std::invalid_argument);
}

TEST(PoseP3P, FindsTheCameraAmongWrongPoints) {
    KnownScene scene(4, 200, 0.0003);
    for (size_t camera = 0; camera < scene.poses.size(); ++camera) {
        std::vector<Correspondence2D3D> matches;
        for (size_t i = 0; i < scene.points.size(); ++i) matches.push_back({scene.points[i], i % 2 ? scene.seen(camera, i) : Eigen::Vector2d(Eigen::Vector2d::Random() / 2)});
        const auto found = RansacPoseP3P({}).estimate(matches, scene.poses[camera].K, 1);
        EXPECT_GE(found.inliers.size(), 100u);
        EXPECT_LT((found.pose.leftCols<3>() - scene.poses[camera].R).norm(), 0.01);
        EXPECT_LT((found.pose.col(3) - scene.poses[camera].t).norm(), 0.03);
    }
}

TEST(PoseP3P, GivesTheTrueCameraAmongItsAnswers) {
    KnownScene scene(5, 300);
    std::vector<Matrix34> poses;
    int answered = 0;
    for (size_t i = 0; i + 2 < scene.points.size(); i += 3) {
        const CameraPose& truth = scene.poses[i % scene.poses.size()];
        Eigen::Vector3d points[3], directions[3];
        // The directions are stretched to one, two and three times the camera coordinates, so the
        // solver may not count on their length.
        for (size_t k = 0; k < 3; ++k) points[k] = scene.points[i + k], directions[k] = double(k + 1) * (truth.R * points[k] + truth.t);
        pose_p3p(points, directions, &poses);
        ASSERT_EQ(poses.size(), 4u);
        answered += std::any_of(poses.begin(), poses.end(), [&](const Matrix34& pose) { return (pose.leftCols<3>() - truth.R).norm() + (pose.col(3) - truth.t).norm() < 1e-4; });
    }
    EXPECT_GE(answered, 98);   // of 100; now and then two roots fall together

    // Points on one line leave the camera free to turn about it. The vector still holds four poses
    // from the loop, so it must be emptied too.
    const Eigen::Vector3d line[3] = {{0, 0, 1}, {0, 0, 2}, {0, 0, 3}}, ahead[3] = {{0, 0, 1}, {0, 1, 1}, {1, 0, 1}};
    pose_p3p(line, ahead, &poses);
    EXPECT_TRUE(poses.empty());
}

TEST(Triangulate, PlacesPointsAndNamesWrongObservations) {
    KnownScene scene(8, 50, 0.0002);
    std::vector<const CameraPose*> poses;
    for (const CameraPose& pose : scene.poses) poses.push_back(&pose);
    const Triangulate triangulate({0.01, M_PI / 180, 3});
    for (size_t i = 0; i < scene.points.size(); ++i) {
        std::vector<Eigen::Vector2f> positions;
        for (size_t camera = 0; camera < poses.size(); ++camera) positions.push_back(scene.seen(camera, i).cast<float>());
        // Comes before two positions are spoiled, because the linear solution uses all views and
        // has no means to leave one out.
        EXPECT_LT((triangulate_linear(positions, poses) - scene.points[i]).norm(), 0.01);
        // A shift of 0.1 is ten times the allowed error of 0.01, far above the noise.
        positions[2] += Eigen::Vector2f(0.1f, 0);
        positions[5] -= Eigen::Vector2f(0, 0.1f);
        Eigen::Vector3f found;
        std::vector<size_t> outliers;
        ASSERT_TRUE(triangulate.triangulate(poses, positions, &found, nullptr, &outliers));
        EXPECT_LT((found.cast<double>() - scene.points[i]).norm(), 0.1);
        EXPECT_EQ(outliers, (std::vector<size_t>{2, 5}));
    }
}

TEST(Triangulate, TellsWhyATrackIsRejected) {
    KnownScene scene(2, 1);
    // The two cameras stand less than 4 apart and the point is some 500 away, so its rays meet at
    // about 0.4 degrees, below the one degree asked for.
    scene.points[0] = {0, 0, 500};   // too far for the cameras' distance
    const std::vector<const CameraPose*> poses{&scene.poses[0], &scene.poses[1]};
    std::vector<Eigen::Vector2f> positions{scene.seen(0, 0).cast<float>(), scene.seen(1, 0).cast<float>()};
    Triangulate::Statistics statistics;
    Eigen::Vector3f found(7, 7, 7);
    EXPECT_FALSE(Triangulate({0.01, M_PI / 180, 2}).triangulate(poses, positions, &found, &statistics));
    scene.points[0].setZero();
    positions = {scene.seen(0, 0).cast<float>(), scene.seen(1, 0).cast<float>()};
    // Two good observations cannot satisfy a minimum of three, and this is counted under large
    // error. The same input passes with a minimum of two.
    EXPECT_FALSE(Triangulate({0.01, M_PI / 180, 3}).triangulate(poses, positions, &found, &statistics));
    EXPECT_EQ(found, Eigen::Vector3f(7, 7, 7));
    EXPECT_TRUE(Triangulate({0.01, M_PI / 180, 2}).triangulate(poses, positions, &found, &statistics));
    EXPECT_EQ(statistics.new_tracks, 1);
    EXPECT_EQ(statistics.rejected_large_error, 1);
    EXPECT_EQ(statistics.rejected_unstable_angle, 1);
    EXPECT_THROW(triangulate_linear({positions[0]}, {poses[0]}), std::invalid_argument);
}
