#include "core/geometry/PoseFiles.h"

#include "core/base/Json.h"
#include "core/base/Log.h"
#include "core/base/OutputFile.h"
#include "core/base/Parallel.h"

#include <Eigen/LU>
#include <Eigen/SVD>
#include <algorithm>
#include <optional>

namespace fs = std::filesystem;

namespace {
Result<std::string> recordWithPose(const FrameData& frame) {
    auto stored = readJson(frame.jsonPath);
    if (!stored) return stored.failure();
    try {
        nlohmann::json& record = *stored;
        Eigen::Matrix4f pose = frame.camera.imagePose;
        pose.middleCols<2>(1) *= -1;
        auto numbers = nlohmann::json::array();
        for (int i = 0; i < 16; ++i) numbers.push_back(pose(i / 4, i % 4));
        record["cameraPoseARFrame"] = std::move(numbers);
        return record.dump(4) + "\n";
    } catch (const nlohmann::json::exception& error) {
        return Failure{"Can't read \"" + frame.jsonPath + "\": " + error.what()};
    }
}
}

Result<void> SaveFramesWithPoses(const std::vector<FrameData>& frames, const std::string& outDir) {
    for (const FrameData& frame : frames)
        if (!frame.camera.imagePose.allFinite())
            return Failure{"The new pose of \"" + frame.jsonPath + "\" is not finite"};

    std::error_code error;
    bool made = false;
    if (!fs::exists(outDir, error)) {
        logFormat("Making output directory at: %s", outDir.c_str());
        made = fs::create_directory(outDir, error);
        if (error) return Failure{"Can't make \"" + outDir + "\": " + error.message()};
    }

    std::vector<std::optional<OutputFile>> files(frames.size());
    std::vector<Result<void>> outcomes(frames.size());
    parallelFor(frames.size(), [&](size_t i) {
        auto record = recordWithPose(frames[i]);
        if (!record) {
            outcomes[i] = record.failure();
            return;
        }
        files[i].emplace(fs::path(outDir) / fs::path(frames[i].jsonPath).filename());
        files[i]->write(*record);
        outcomes[i] = files[i]->close();
    });
    auto failed = std::find_if(outcomes.begin(), outcomes.end(), [](auto& outcome) { return !outcome; });
    Result<void> outcome = failed == outcomes.end() ? Result<void>{} : *failed;
    for (size_t i = 0; outcome && i < files.size(); ++i) outcome = files[i]->commit();
    if (!outcome) {
        files.clear();
        if (made) fs::remove(outDir, error);  // an empty folder of poses would hide the recorded ones
    }
    return outcome;
}

Eigen::Matrix4d Find3DAffineTransform(Eigen::Matrix3Xd source, Eigen::Matrix3Xd target, bool withScale) {
    Eigen::Matrix4d transform = Eigen::Matrix4d::Identity();
    if (source.cols() != target.cols()) throw "Find3DAffineTransform(): input data mis-match";
    const Eigen::Index count = source.cols();
    if (count < 2) return transform;

    auto pathLength = [&](const Eigen::Matrix3Xd& points) {
        return (points.rightCols(count - 1) - points.leftCols(count - 1)).colwise().norm().sum();
    };
    double sourceLength = pathLength(source), targetLength = pathLength(target);
    if (sourceLength <= 0 || targetLength <= 0) return transform;
    const double scale = withScale ? targetLength / sourceLength : 1;
    target /= scale;

    Eigen::Vector3d sourceCentre = source.rowwise().mean(), targetCentre = target.rowwise().mean();
    source.colwise() -= sourceCentre;
    target.colwise() -= targetCentre;
    Eigen::JacobiSVD<Eigen::MatrixXd> svd(source * target.transpose(), Eigen::ComputeThinU | Eigen::ComputeThinV);
    Eigen::Matrix3d u = svd.matrixU(), v = svd.matrixV();
    Eigen::Vector3d signs(1, 1, (v * u.transpose()).determinant() > 0 ? 1 : -1);  // never a reflection
    Eigen::Matrix3d rotation = v * signs.asDiagonal() * u.transpose();
    transform.topLeftCorner<3, 3>() = scale * rotation;
    transform.topRightCorner<3, 1>() = scale * (targetCentre - rotation * sourceCentre);
    return transform;
}

float DepthOffsetCorrection(float depthMetres, float weight) {
    float x = std::clamp((depthMetres - 0.6f) / 1.4f, 0.0f, 1.0f);
    float fade = x * x * (3 - 2 * x);
    return float((1.0 - fade) * weight);
}
