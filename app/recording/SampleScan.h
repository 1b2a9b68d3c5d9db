#pragma once

#include "app/storage/Scan.h"
#include "core/base/Job.h"
#include "platform/ar/simulated/Receiver.h"
#include "platform/ar/simulated/SimulatedSensor.h"

/// The folder that a `LowRes` capture of a simulated scene leaves, written directly: a record, depth and
/// confidence for every frame, a photograph for every third, and the surface that was seen as "export.obj".
/// World coordinates are the scene's own, so that results compare with `SimulatedScene` without a transform.
///
/// Or one of the front camera, mode `TrueDepth`: a photograph and its small copy in "images_resized", fine depth, and of the
/// pose only the direction, in "calib_00000.json". There are no frame records and no mesh.
struct SampleScan {
    ScanMode mode = ScanMode::LowRes;
    std::string scene = "room";       ///< one of SimulatedScene::names()
    int frames = 300;                 ///< spread over the whole walk
    int photographEvery = 3;
    int path = 0;                     ///< of SimulatedScene::handheldPose
    ar::SimulatedScene::Light light = ar::SimulatedScene::Light::Soft;
    /// The offset that fades out is the one that the default re-fusion takes off in full.
    ar::SimulatedSensor::Options sensor{.offset = ar::Offset::Fading};
    bool asVideo = false;             ///< the front camera's photographs lie in "frames.mp4" alone
    bool gps = false;                 ///< the setting "tagGpsDuringScan"
    ar::Receiver receiver = {};
    float meshSpacing = 0.045f;
    /// The sensor loses its way: the records tell poses that wander off slowly, in the end by `drift` metres
    /// and, round the middle of the scene, `driftAngle` degrees. All else stays true to the scene.
    float drift = 0, driftAngle = 0;
    /// Above 0 it wanders that far all along instead, and turns another way so many times.
    int driftTurns = 0;
    /// Metres by which the records are off from the middle of the walk on, as after lost tracking.
    float jump = 0;

    /// Few frames and small photographs, ready within a second: for tests.
    static SampleScan small(const std::string& scene = "table");
    /// Once round what the scene is about, close by, with the noise of a real camera and directions that wander
    /// off by half a degree. Only "table" and "foot" have such a thing.
    static SampleScan frontCamera(const std::string& scene = "table");

    /// Where the camera of frame number `frame` truly was: world from camera, AR axes.
    Eigen::Matrix4f truePose(double frame) const;

    /// Fills `folder`, which is created when missing. Removes what it wrote when it fails.
    Result<void> write(const std::filesystem::path& folder, const Job& job = {}) const;

private:
    Result<void> writeFrontCamera(const std::filesystem::path& folder, const Job& job) const;
    bool recordsTruth() const { return drift == 0 && driftAngle == 0 && jump == 0; }
    /// Where the sensor takes the world to lie by that frame.
    Eigen::Matrix4f driftedFromTrue(double frame) const;
};
