/*
 * Measures how fast and how exactly one point cloud is laid on another. Reference and scan are
 * sampled from the same simulated room at different spacing, so the right answer is no movement at
 * all. The rows start the search from known displacements and print time, fitness and the
 * remaining error; a cloud from a corridor shows the answer to a place that doesn't match.
 */
#include "bench/Benchmark.h"

#include "core/meshing/AlignSourceCloud.h"
#include "platform/ar/simulated/SimulatedScene.h"

#include <Eigen/Geometry>
#include <cstdio>

namespace {
SimpleCloud cloudOf(const ar::SimulatedScene& scene, float spacing) {
    const SimpleObjMesh mesh = scene.surface(spacing);
    CloudPoints cloud;
    for (size_t i = 0; i < mesh.numVertices(); ++i) {
        cloud.points.push_back(Eigen::Vector3f::Map(&mesh.positions[3 * i]));
        cloud.colors.push_back((scene.colour(cloud.points[i]) * 255).array().round().cast<uint8_t>());
    }
    return SimpleCloud(std::move(cloud));
}

void run() {
    const auto room = ar::SimulatedScene::named("room"), corridor = ar::SimulatedScene::named("corridor");
    const SimpleCloud reference = cloudOf(*room, 0.01f), other = cloudOf(*corridor, 0.02f), scan = cloudOf(*room, 0.02f);
    const Eigen::Vector3f middle = scan.cloudCentroid();
    std::printf("reference of %zu points\n%-30s %7s  %5s  %s\n", reference.numPoints(), "scan", "seconds", "share", "metres off");
    for (const auto& [name, cloud, degrees, distance] : {std::tuple{"10 degrees and 30 cm", &scan, 10.f, 0.3f}, {"30 degrees and 70 cm", &scan, 30.f, 0.7f}, {"as captured: 137 degrees, 3 m", &scan, 137.f, 3.f}, {"another place", &other, 0.f, 0.f}}) {
        // Turns about the y axis through the middle, then shifts along x, so the middle starts off
        // by exactly `distance`.
        const Eigen::Affine3f start = Eigen::Translation3f(middle + Eigen::Vector3f(distance, 0, 0)) * Eigen::AngleAxisf(degrees * float(M_PI) / 180, Eigen::Vector3f::UnitY()) * Eigen::Translation3f(-middle);
        ICPResult found;
        const double time = seconds([&, cloud = cloud] { found = alignSourceCloud(*cloud, reference, start.matrix()); });
        // Only the middle is compared: 0 means that it came back to where it was, while a leftover
        // turn about it wouldn't show.
        if (found.success) std::printf("%-30s %7.2f  %5.2f  %.4f\n", name, time, double(found.fitness), double(((found.transform * middle.homogeneous()).head<3>() - middle).norm()));
        else std::printf("%-30s %7.2f  %5.2f  refused\n", name, time, double(found.fitness));
    }
}
}

extern const Benchmark alignment{"align", "laying one cloud on another", run};
