#include "app/storage/ScanTransform.h"

#include "app/storage/MeshEdit.h"
#include "app/storage/ScanRun.h"
#include "core/base/Json.h"
#include "core/base/Log.h"
#include "core/base/Parallel.h"
#include "core/geometry/Bundle.h"
#include "core/geometry/FrameRecord.h"
#include "core/geometry/MatrixCoding.h"
#include "core/geometry/SimpleCloud.h"
#include "core/scene/Files.h"

#include <Eigen/LU>
#include <cmath>
#include <functional>

namespace fs = std::filesystem;
using nlohmann::json;

Result<void> moveMesh(const fs::path& from, const fs::path& to, const Eigen::Matrix4f& transform) {
    logLine("Apply transform to mesh: " + from.string());
    return changeMesh(from, to, [&](SimpleMesh& mesh) { mesh.applyTransform(transform); });
}

Result<void> moveCloud(const fs::path& from, const fs::path& to, const Eigen::Matrix4f& transform) {
    SimpleCloud cloud;
    if (auto read = cloud.loadCloud(from); !read) return read;
    cloud.transform(transform);
    return cloud.save(to);
}

/// Of points that can be found again, a damaged file holds nothing up.
Result<void> moveFoundPoints(const fs::path& from, const fs::path& to, const Eigen::Matrix4f& transform) {
    return SimpleCloud().loadCloud(from) ? moveCloud(from, to, transform) : Result<void>();
}

Result<void> moveReconstruction(const fs::path& from, const fs::path& to, const Eigen::Matrix4f& transform) try {
    const auto bundle = bundle::load_bundle(from);
    const Eigen::Matrix3f turn = transform.topLeftCorner<3, 3>();
    const Eigen::Vector3f move = transform.topRightCorner<3, 1>();
    for (zol::CameraInfo& camera : bundle->cameras) {
        camera.rotation = (camera.rotation * turn.transpose()).eval();
        camera.translation -= camera.rotation * move;
    }
    for (auto& feature : bundle->features) feature.pos = (turn * feature.pos + move).eval();
    bundle::save_zol_bundle(*bundle, to);
    return {};
} catch (const util::FileException& error) {
    return Failure{error.what()};
} catch (const util::Exception&) {   // a damaged one serves nobody
    return {};
}

/// Moves the pose in a frame's record and keeps all else.
Result<void> moveRecord(const fs::path& from, const fs::path& to, const Eigen::Matrix4f& transform) {
    auto record = readJson(from);
    if (!record || !record->is_object()) return {};
    Eigen::Matrix4f pose = Eigen::Matrix4f::Identity();
    try {
        if (auto stored = matrix4FromArray(record->at("cameraPoseARFrame").get<std::vector<float>>())) pose = *stored;
    } catch (const json::exception&) {  // readers take the identity too
    }
    (*record)["cameraPoseARFrame"] = toArray(Eigen::Matrix4f(transform * pose));
    int64_t number = 0;
    if (!record->contains("frame_index") && std::sscanf(from.filename().c_str(), "frame_%ld", &number) == 1)
        (*record)["frame_index"] = number;
    return writeJson(to, *record);
}

namespace {
/// Moves what the scan's record tells.
void moveInfo(ScanInfo& info, const ScanMove& move) {
    info.transformToWorldMap = move.captured * info.transformToWorldMap;
    if (info.editTransform || move.model != move.captured) info.editTransform = move.model * info.editedFromCaptured() * move.captured.inverse();
    if (info.editTransform && info.editTransform->isApprox(Eigen::Matrix4f::Identity(), 1e-5f)) info.editTransform.reset();
    if (info.userTransform) info.userTransform = *info.userTransform * move.model.inverse();   // its place in the project stays
    for (auto* box : {&info.userOBB, &info.editBox, &info.refinedBox}) {
        if (!*box) continue;
        *box = std::make_shared<OrientedBoundingBox>((*box)->points);   // others may show the old one
        (*box)->applyTransform(move.captured);
    }
}

/// Without the scale that an editor may have given a model: only rigid moves can be written.
Eigen::Matrix4f rigidPart(Eigen::Matrix4f transform) {
    transform.topLeftCorner<3, 3>() /= std::cbrt(transform.topLeftCorner<3, 3>().determinant());
    return transform;
}

struct Moving { std::string name; Move* move; };

std::vector<Moving> filesToMove(const fs::path& scan) {
    std::vector<Moving> files;
    for (const OwnFile& file : ownFiles)
        if (file.move)
            for (const std::string& name : file.in(scan)) files.push_back({name, file.move});
    return files;
}
}

Result<void> Scan::applyTransform(const Eigen::Matrix4f& transform) { return moveScan(*this, {transform, transform}); }

/// `chosen` gets the record as it is once nobody else can move the scan.
static Result<void> moveBy(Scan& scan, const std::function<ScanMove(const ScanInfo&)>& chosen) try {
    auto run = ScanRun::begin(scan);
    if (!run) return run.failure();
    const fs::path aside = run->folder();
    if (auto saved = scan.saveScanInfo(); !saved) return saved;
    scan.loadScanInfo();   // others may have moved box or model since
    const ScanMove move = chosen(scan.scanInfo.value_or(ScanInfo()));
    if (!isRigid(move.captured) || !isRigid(move.model)) return Failure{"A scan can only be moved and turned, up to 5 km"};
    const auto stays = [](const Eigen::Matrix4f& one) { return (one - Eigen::Matrix4f::Identity()).cwiseAbs().maxCoeff() < 1e-4f; };   // what rounding leaves
    if (stays(move.captured) && stays(move.model)) return {};
    const std::vector<Moving> files = filesToMove(scan.url);
    std::vector<Result<void>> outcomes(files.size());
    for (const Moving& file : files) fs::create_directories((aside / file.name).parent_path());
    parallelFor(files.size(), [&](size_t i) {
        const std::string& name = files[i].name;
        outcomes[i] = files[i].move(scan.url / name, aside / name, name == "textured_output.obj" ? move.model : move.captured);
    });
    for (const Result<void>& outcome : outcomes)
        if (!outcome) return outcome;

    std::vector<std::string> moved;
    for (const Moving& file : files)
        if (fs::exists(aside / file.name)) moved.push_back(file.name);
    return run->finish(scan, moved, {}, [&](ScanInfo& info) { moveInfo(info, move); });
} catch (const fs::filesystem_error& error) {
    return Failure{"Can't move the scan \"" + scan.url.string() + "\": " + error.code().message()};
}

Result<void> moveScan(Scan& scan, const ScanMove& move) { return moveBy(scan, [&](const ScanInfo&) { return move; }); }

Result<void> burnPlace(Scan& scan, const Eigen::Matrix4f& sceneFromSession) {
    if (auto ready = scan.prepareRecord(); !ready) return ready;
    return moveBy(scan, [&](const ScanInfo& info) {
        const Eigen::Matrix4f captured = sceneFromSession * info.transformToWorldMap.inverse();
        return ScanMove{rigidPart(captured), rigidPart(captured * info.editedFromCaptured().inverse())};
    });
}
