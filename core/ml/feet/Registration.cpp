#include "core/ml/feet/Registration.h"

#include "core/base/Log.h"
#include "core/ml/feet/NonRigidIcpSolver.h"

#include <algorithm>
#include <chrono>
#include <cmath>

void nricp_align(std::vector<Eigen::Vector3d>& points, const std::vector<Eigen::Vector3d>& normals, const std::vector<float>& targetPositions, const Job& job) {
    using Clock = std::chrono::steady_clock;
    auto since = [](Clock::time_point start) { return std::chrono::duration<double, std::milli>(Clock::now() - start).count(); };

    FloatCloud source, target;
    for (const Eigen::Vector3d& point : points) source.points.push_back(point.cast<float>());
    for (const Eigen::Vector3d& normal : normals) source.normals.push_back(normal.cast<float>());
    target.points.resize(targetPositions.size() / 3);
    for (size_t i = 0; i < target.points.size(); ++i) target.points[i] = Eigen::Vector3f::Map(&targetPositions[3 * i]);

    logLine(" - est normals... ");
    auto start = Clock::now();
    dropNonFinitePoints(target);   // no search could hold them
    computeNormals(target, 30, 0.035f);
    downsampleToGrid(target, 0.004f, 1);
    dropNonFinitePoints(target);
    logFormat(" normals and downsample took %g ms ", since(start));
    logFormat(" [NRICP] Loaded cloud src: %zu points,  dst: %zu points ", source.points.size(), target.points.size());

    const RegularizationGraph graph = buildRegularizationGraph(source.points, 12);
    start = Clock::now();
    CorrespondenceSearch search(target.points, source.points);
    search.maxSquaredDistance = 0.0121f;
    NonRigidIcpSolver solver(target, source.points, graph, search);
    NonRigidIcpSettings& settings = solver.settings;
    settings.maxIterations = 50;
    settings.convergenceTolerance = 1.25e-4f;
    settings.pointToPointWeight = 0.2f;
    settings.pointToPlaneWeight = 1;
    settings.stiffnessWeight = 10;
    settings.huberBoundary = 0.02f;
    settings.maxGaussNewtonIterations = 7;
    settings.gaussNewtonTolerance = 5e-4f;
    settings.maxConjugateGradientIterations = 600;
    settings.conjugateGradientTolerance = 1e-5f;
    settings.regularizationSigma = 0.012f;
    solver.estimate(job);
    logFormat("Registration time: %gms", since(start));
    logFormat("Iterations performed: %zu", solver.iterationsPerformed());
    logFormat("Has converged: %d", solver.hasConverged());
    start = Clock::now();
    std::vector<float> residuals = solver.computeResiduals();
    logFormat("Residual computation time: %gms", since(start));
    if (!target.points.empty() && !residuals.empty()) {
        std::nth_element(residuals.begin(), residuals.begin() + long(residuals.size() / 2), residuals.end());
        logFormat("Median residual: %g mm", std::sqrt(double(residuals[residuals.size() / 2])) * 1000);
    }

    FloatCloud bent;
    solver.warpField().applyToPointsAndNormals(source, bent);
    for (size_t i = 0; i < points.size(); ++i) points[i] = bent.points[i].cast<double>();
}
