/*
 * Moves a copy of a cloud by a known small amount and checks that the pairwise alignment finds
 * that movement, with colours and without. The call also fills in the voxel sizes and distances it
 * worked with, and returns matched points of both clouds. Inputs that cannot match must give a
 * fitness of 0.
 */
#include "core/meshing/AlignClouds.h"

#include <Eigen/Geometry>
#include <gtest/gtest.h>
#include <open3d/geometry/PointCloud.h>

using open3d::geometry::PointCloud;

/// A floor, two walls and a hump: they fix every direction.
static PointCloud corner() {
    PointCloud cloud;
    for (double a = 0; a < 1; a += 0.01)
        for (double b = 0; b < 1; b += 0.01) {
            cloud.points_.insert(cloud.points_.end(), {{a, 0.2 * std::exp(-20 * ((a - 0.5) * (a - 0.5) + (b - 0.4) * (b - 0.4))), b}, {0, a, b}, {a, b, 0}});
        }
    return cloud;
}

TEST(AlignClouds, FindsWhatMovedACloud) {
    const PointCloud target = corner();
    const Eigen::Affine3d moved = Eigen::Translation3d(0.03, -0.02, 0.02) * Eigen::AngleAxisd(0.03, Eigen::Vector3d(1, 2, 1).normalized());
    for (bool colours : {false, true}) {
        PointCloud source = target, coloured = target;
        // The source is moved by the inverse, so the transformation that brings it back is `moved`
        // itself.
        source.Transform(moved.inverse().matrix());
        if (colours)
            for (PointCloud* cloud : {&source, &coloured})
                for (const auto& p : target.points_) cloud->colors_.push_back(Eigen::Vector3d::Constant(0.5 + 0.5 * std::sin(20 * p.x() + 30 * p.y() + 10 * p.z())));
        // No voxel sizes and a list of distances of another length: both are replaced, the
        // distances by 1.75 times the voxel.
        std::vector<float> voxels, distances{1, 2};
        const PairwiseICPResult found = icp_align_clouds(source, coloured, voxels, distances);
        EXPECT_EQ(voxels, (std::vector<float>{0.04f, 0.02f, 0.01f}));
        EXPECT_EQ(distances, (std::vector<float>{1.75f * 0.04f, 1.75f * 0.02f, 1.75f * 0.01f}));
        EXPECT_TRUE(found.transformation.isApprox(moved.matrix(), 2e-3));
        EXPECT_GT(found.registration.fitness, 0.95);
        EXPECT_EQ(found.sourcePoints.cols(), Eigen::Index(found.registration.correspondences.size()));
        // The source points come back as they were before alignment, so the true movement must
        // bring each column onto its partner.
        EXPECT_LT((moved * found.sourcePoints - found.targetPoints).colwise().norm().maxCoeff(), 0.02);
    }
    std::vector<float> voxels, distances;
    EXPECT_EQ(icp_align_clouds(PointCloud(), target, voxels, distances).registration.fitness, 0);
    PointCloud away = target, coloured = target;
    for (PointCloud* cloud : {&away, &coloured}) cloud->PaintUniformColor({0.5, 0.5, 0.5});
    // 5 m is far beyond the widest search distance of 7 cm, so no pair is found.
    EXPECT_EQ(icp_align_clouds(away.Translate({5, 5, 5}), coloured, voxels, distances).registration.fitness, 0);
}
