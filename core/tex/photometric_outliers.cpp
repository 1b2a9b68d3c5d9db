/*
 * Lowers the quality of views that show a face in a colour unlike the others'. It fits a normal
 * distribution to the mean colours, drops those too far out and repeats with the rest until the
 * choice settles or ten rounds are over.
 */
#include "core/tex/data_costs.h"

#include <Eigen/LU>
#include <cmath>

namespace tex {

void remove_photometric_outliers(std::span<FaceViewInfo> infos) {
    constexpr size_t fewest = 4;
    constexpr double smallestCovariance = 0.0005, damping = 0.2;
    const double farthest = -2 * std::log(0.006);  // squared distance in deviations at which a colour drops out

    std::vector<bool> inlier(infos.size(), true);
    size_t inliers = infos.size();
    Eigen::Vector3d mean;
    Eigen::Matrix3d inverse;
    auto distance = [&](const FaceViewInfo& info) {
        Eigen::Vector3d d = info.mean_colour.cast<double>() - mean;
        return d.dot(inverse * d);
    };

    for (int round = 0; round < 10; ++round) {
        // With too few colours left to tell the odd ones, all qualities stay as they were.
        if (inliers < fewest) return;
        mean.setZero();
        for (size_t i = 0; i < infos.size(); ++i)
            if (inlier[i]) mean += infos[i].mean_colour.cast<double>();
        mean /= double(inliers);
        Eigen::Matrix3d covariance = Eigen::Matrix3d::Zero();
        for (size_t i = 0; i < infos.size(); ++i) {
            if (!inlier[i]) continue;
            Eigen::Vector3d d = infos[i].mean_colour.cast<double>() - mean;
            covariance += d * d.transpose();
        }
        covariance /= double(inliers - 1);
        // The remaining colours practically agree, so the others are ruled out entirely instead of
        // being weighted.
        if (covariance.cwiseAbs().maxCoeff() < smallestCovariance) {
            for (size_t i = 0; i < infos.size(); ++i)
                if (!inlier[i]) infos[i].quality = 0;
            return;
        }
        Eigen::FullPivLU<Eigen::Matrix3d> solver(covariance);
        // Colours that vary in one direction only, such as pure greys, have no inverse covariance
        // and leave the qualities unchanged.
        if (!solver.isInvertible()) return;
        inverse = solver.inverse();

        bool changed = false;
        inliers = 0;
        // Every colour is tested again, so one dropped earlier can return.
        for (size_t i = 0; i < infos.size(); ++i) {
            bool in = distance(infos[i]) <= farthest;
            changed |= in != inlier[i];
            inlier[i] = in;
            inliers += in;
        }
        if (!changed) break;  // further rounds would find the same
    }
    // At the limit, a squared distance of about 10.2, the factor is 0.36.
    for (FaceViewInfo& info : infos) info.quality *= float(std::exp(-0.5 * damping * distance(info)));
}

}
