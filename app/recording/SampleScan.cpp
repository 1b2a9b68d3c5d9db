#include "app/recording/SampleScan.h"

#include "app/recording/Recording.h"
#include "app/storage/FrameFiles.h"
#include "core/base/OutputFile.h"
#include "core/base/Parallel.h"
#include "core/geometry/ObjText.h"

#include <Eigen/Geometry>
#include <atomic>

namespace fs = std::filesystem;
using Eigen::Vector3f;

namespace {
constexpr double keptInterval = 4.0 / 15;   // seconds between the frames that a recording keeps

struct View {
    Eigen::Matrix4f cameraFromWorld;
    PixelsF depth;
};

// Once round a small thing, at an arm's length, up and down twice, by a hand that is never still.
Eigen::Matrix4f closePose(const Eigen::AlignedBox3f& thing, float part) {
    const float angle = 2 * float(M_PI) * part, lift = 0.6f + 0.2f * std::sin(2 * angle), distance = 0.2f + 0.64f * thing.diagonal().norm() / 2;
    auto sway = [&](float a, float b) { return std::sin(angle * a + b) * 0.6f + std::sin(angle * a * 2.3f + 2 * b) * 0.4f; };
    const Vector3f out(std::cos(angle) * std::cos(lift), std::sin(lift), std::sin(angle) * std::cos(lift));
    const Vector3f position = thing.center() + distance * out + 0.006f * Vector3f(sway(7, 1), sway(9, 2), sway(8, 3));
    const Vector3f back = (position - thing.center() - 0.015f * Vector3f(sway(5, 5), sway(6, 6), sway(4, 7))).normalized();
    const Vector3f right = Vector3f(0.05f * sway(3, 9), 1, 0.05f * sway(4, 8)).cross(back).normalized();
    Eigen::Matrix4f pose = Eigen::Matrix4f::Identity();
    pose.block<3, 1>(0, 0) = right, pose.block<3, 1>(0, 1) = back.cross(right), pose.block<3, 1>(0, 2) = back, pose.block<3, 1>(0, 3) = position;
    return pose;
}

// The part of the surface that some frame saw.
SimpleObjMesh seenPart(const SimpleObjMesh& mesh, const std::vector<View>& views, const ar::SimulatedSensor& sensor) {
    std::vector<Vector3f> normals(mesh.numVertices(), Vector3f::Zero());
    auto point = [&](uint32_t v) { return Vector3f(&mesh.positions[size_t(v) * 3]); };
    for (size_t i = 0; i < mesh.indices.size(); i += 3) {
        const uint32_t* v = &mesh.indices[i];
        Vector3f normal = (point(v[1]) - point(v[0])).cross(point(v[2]) - point(v[0]));
        for (int k = 0; k < 3; ++k) normals[v[k]] += normal;
    }
    const Eigen::Matrix3f k = sensor.intrinsics();
    const float scale = float(sensor.options().depthWidth) / float(sensor.options().width);
    std::vector<uint8_t> seen(mesh.numVertices());
    parallelFor(seen.size(), [&](size_t v) {
        Vector3f p = point(uint32_t(v));
        for (const View& view : views) {
            Vector3f c = view.cameraFromWorld.topLeftCorner<3, 3>() * p + view.cameraFromWorld.block<3, 1>(0, 3);
            float z = -c.z();
            if (z < 0.1f || (view.cameraFromWorld.topLeftCorner<3, 3>() * normals[v]).dot(c) > 0) continue;
            int x = int(std::lround((k(0, 0) * c.x() / z + k(0, 2)) * scale)), y = int(std::lround((-k(1, 1) * c.y() / z + k(1, 2)) * scale));
            if (x < 0 || y < 0 || x >= view.depth.width || y >= view.depth.height) continue;
            if (std::abs(view.depth.at(x, y) - z) < 0.09f) {
                seen[v] = 1;
                break;
            }
        }
    }, 256);
    SimpleObjMesh part;
    std::vector<uint32_t> number(mesh.numVertices(), ~0u);
    for (size_t i = 0; i < mesh.indices.size(); i += 3) {
        const uint32_t* v = &mesh.indices[i];
        if (!seen[v[0]] || !seen[v[1]] || !seen[v[2]]) continue;
        for (int k = 0; k < 3; ++k) {
            if (number[v[k]] == ~0u) {
                number[v[k]] = uint32_t(part.numVertices());
                part.positions.insert(part.positions.end(), &mesh.positions[v[k] * 3], &mesh.positions[v[k] * 3] + 3);
            }
            part.indices.push_back(number[v[k]]);
        }
    }
    return part;
}
}

SampleScan SampleScan::small(const std::string& scene) {
    SampleScan sample;
    sample.scene = scene;
    sample.frames = 24;
    sample.light = ar::SimulatedScene::Light::Plain;
    sample.sensor.width = 480, sample.sensor.height = 360;
    return sample;
}

SampleScan SampleScan::frontCamera(const std::string& scene) {
    SampleScan sample;
    sample.mode = ScanMode::TrueDepth;
    sample.scene = scene;
    sample.frames = 160;
    sample.photographEvery = 1;
    sample.driftAngle = 0.5f;
    sample.sensor = {.width = 1440, .height = 1080, .depthWidth = 640, .depthHeight = 480, .offset = ar::Offset::None, .depthNoise = 1, .imageNoise = 1};
    return sample;
}

Eigen::Matrix4f SampleScan::truePose(double frame) const {
    const auto world = ar::SimulatedScene::named(scene, light);
    return mode == ScanMode::TrueDepth ? closePose(world->subject(), float(frame / frames)) : world->handheldPose(world->pathSeconds() / frames * frame, path);
}

namespace {
/// A sensor's error, as shares of `drift` and of `driftAngle`.
struct Drift { Vector3f move, turn; };

// The distance grows in a slow bend.
Drift slowDrift(float part) {
    const float bend = 2.5f * part;
    return {part * Vector3f(std::cos(bend), 0.3f, std::sin(bend)).normalized(), part * Vector3f(0.2f, 1, -0.15f).normalized()};
}

// From one place to the next, all equally far from the truth.
Drift wanderingDrift(float part, int turns) {
    auto direction = [](float seed) { return Vector3f(std::sin(12.9898f * seed), std::sin(78.233f * seed + 1), std::sin(37.719f * seed + 2)).normalized(); };
    const float place = part * float(turns), before = std::floor(place), t = place - before, share = t * t * (3 - 2 * t);
    auto between = [&](float kind) { return Vector3f((1 - share) * direction(before + 1 + kind) + share * direction(before + 2 + kind)); };
    return {between(0), between(0.5f)};
}
}

Eigen::Matrix4f SampleScan::driftedFromTrue(double frame) const {
    const Vector3f middle = ar::SimulatedScene::named(scene, light)->bounds().center();
    const float part = float(frame / frames);
    const Drift off = driftTurns > 0 ? wanderingDrift(part, driftTurns) : slowDrift(part);
    Eigen::Affine3f drifted(Eigen::Translation3f(middle + drift * off.move + (part >= 0.5f ? jump : 0) * Vector3f(0.6f, 0, 0.8f)));
    const float angle = off.turn.norm();
    if (angle > 0) drifted.rotate(Eigen::AngleAxisf(driftAngle * float(M_PI / 180) * angle, off.turn / angle));
    return drifted.translate(-middle).matrix();
}

Result<void> SampleScan::write(const fs::path& folder, const Job& job) const {
    if (mode == ScanMode::TrueDepth) return writeFrontCamera(folder, job);
    auto world = ar::SimulatedScene::named(scene, light);
    if (!world) return Failure{"There is no scene \"" + scene + "\""};
    const ar::SimulatedSensor camera(world, sensor);
    std::error_code error;
    fs::create_directories(folder, error);
    if (error) return Failure{"Can't make the folder \"" + folder.string() + "\": " + error.message()};

    std::vector<View> views(size_t(std::max(frames, 0)));
    std::vector<CameraFrame> records(views.size());
    const Job work = job.separate();
    const auto check = [&](const Result<void>& written) { if (!written) work.fail(written.reason()); };
    std::atomic<int> done = 0;
    parallelFor(views.size(), [&](size_t i) {
        if (!work.reason().empty()) return;
        // Kept frames are that far apart in time; a walk with few frames goes faster.
        const double where = world->pathSeconds() / frames * double(i), time = double(i) * keptInterval;
        const Eigen::Matrix4f pose = world->handheldPose(where, path), later = world->handheldPose(where + 0.02, path);
        const Eigen::Matrix4f shut = world->handheldPose(where + double(sensor.motionBlur), path);
        CameraFrame& record = records[i];
        record.frame_index = int64_t(i);
        record.time = 1000 + time;
        record.cameraPoseARFrame = pose;
        if (!recordsTruth()) record.cameraPoseARFrame = driftedFromTrue(double(i)) * pose;
        record.intrinsics = camera.intrinsics();
        record.projectionMatrix = camera.projection();
        record.averageVelocity = (later - pose).block<3, 1>(0, 3).norm() / 0.02f;
        record.averageAngularVelocity = std::acos(std::min(1.f, pose.col(2).dot(later.col(2)))) / 0.02f;
        record.motionQuality = 1 - std::min(1.f, std::max(record.averageVelocity, record.averageAngularVelocity) / 3.5f);
        record.cameraGrain = 0.1f * sensor.imageNoise;
        record.exposureDuration = camera.exposure(uint32_t(i)) / 60;
        if (gps && i % 5 == 0) {
            record.hasGPS = true;
            const ar::Location fix = receiver.fix(pose.block<3, 1>(0, 3), time);
            record.latitude = fix.latitude, record.longitude = fix.longitude, record.altitude = fix.altitude;
            record.horizontalAccuracy = fix.horizontalAccuracy, record.verticalAccuracy = fix.verticalAccuracy;
            record.gpsTime = fix.time;
        }
        check(record.writeJSON(folder, record.frame_index));

        auto depth = camera.depth(pose, uint32_t(i));
        check(writeDepthImage(folder, record.frame_index, depth.metres));
        check(writeConfidenceImage(folder, record.frame_index, depth.confidence));
        views[i] = {pose.inverse(), std::move(depth.metres)};
        if (i % size_t(photographEvery) == 0) check(writeFrameImage(folder, record.frame_index, camera.colour(pose, uint32_t(i), &shut)));
        work.report(0.95f * float(++done) / float(frames));
    });

    const SimpleObjMesh mesh = work.reason().empty() ? seenPart(world->surface(meshSpacing), views, camera) : SimpleObjMesh();
    if (work.reason().empty()) {
        check(writeObj(folder / "export.obj", mesh, {}));
        if (auto scan = Scan::init(folder)) {
            ScanInfo info;
            info.numVertices = info.numVertices_orig = int64_t(mesh.numVertices());
            info.numFaces = info.numFaces_orig = int64_t(mesh.numFaces());
            info.numImages = frames;
            info.captureMode = ScanMode::LowRes;
            capture::fillScanInfoFromFrames(info, records);
            scan->scanInfo = info;
            check(scan->saveScanInfo());
        } else {
            work.fail("Can't open the scan \"" + folder.string() + "\"");
        }
    }
    if (work.reason().empty()) {
        job.report(1);
        return {};
    }
    for (const char* name : {"export.obj", "info.json", "thumb_00000.jpg"}) fs::remove(folder / name, error);
    for (int i = 0; i < frames; ++i) {
        fs::remove(folder / frameFileName("frame", i, "json"), error), fs::remove(folder / frameFileName("frame", i, "jpg"), error);
        fs::remove(folder / frameFileName("depth", i, "png"), error), fs::remove(folder / frameFileName("conf", i, "png"), error);
    }
    fs::remove(folder, error);   // only when nothing else is in it
    return Failure{work.reason()};
}
