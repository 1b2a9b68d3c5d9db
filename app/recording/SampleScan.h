#pragma once

#include "app/storage/Scan.h"
#include "core/base/Job.h"
#include "platform/ar/Frame.h"

/// The folder that a `LowRes` capture of a simulated scene leaves, written directly: a record, depth and
/// confidence for every frame, a photograph for every third, and the surface that was seen as "export.obj".
/// World coordinates are the scene's own, so that results compare with `SimulatedScene` without a transform.
struct SampleScan {
    std::string scene = "room";       ///< one of SimulatedScene::names()
    int frames = 300;                 ///< spread over the whole walk
    int photographEvery = 3;
    int path = 0;                     ///< of SimulatedScene::handheldPose
    ar::SimulatedScene::Light light = ar::SimulatedScene::Light::Soft;
    /// The offset that fades out is the one that the default re-fusion takes off in full.
    ar::SimulatedSensor::Options sensor{.offset = ar::SimulatedSensor::Offset::Fading};
    bool gps = false;                 ///< the setting "tagGpsDuringScan"
    float meshSpacing = 0.045f;
    /// The sensor loses its way: the records tell poses that wander off slowly, in the end by `drift` metres
    /// and, round the middle of the scene, `driftAngle` degrees. All else stays true to the scene.
    float drift = 0, driftAngle = 0;

    /// Few frames and small photographs, ready within a second: for tests.
    static SampleScan small(const std::string& scene = "table");

    /// Fills `folder`, which is created when missing. Removes what it wrote when it fails.
    Result<void> write(const std::filesystem::path& folder, const Job& job = {}) const;
};
