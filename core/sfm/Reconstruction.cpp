#include "core/sfm/Reconstruction.h"

#include "core/base/Log.h"
#include "core/geometry/Bundle.h"
#include "core/geometry/FrameLoader.h"
#include "core/geometry/PoseCorrections.h"
#include "core/scene/Files.h"
#include "core/scene/Scene.h"
#include "core/sfm/Incremental.h"
#include "core/sfm/InitialPair.h"
#include "core/sfm/Matching.h"
#include "core/sfm/Metres.h"
#include "core/sfm/Prebundle.h"
#include "core/sfm/Tracks.h"

#include <algorithm>
#include <chrono>
#include <cstdio>
#include <ctime>
#include <memory>

namespace sfm {

namespace {
// Parts of the run, by the time that they take.
constexpr float matched = 0.6f, started = 0.65f;
constexpr size_t mostBeginnings = 10, fewestPlaced = 3, fewestPoints = 100;
const char* const tooLittle = "The photographs show too little of the same";

struct Cancelled {};

class Stopwatch {
public:
    double seconds() const { return std::chrono::duration<double>(std::chrono::steady_clock::now() - start_).count(); }
    long long milliseconds() const { return static_cast<long long>(seconds() * 1000); }

private:
    std::chrono::steady_clock::time_point start_ = std::chrono::steady_clock::now();
};

/// Adds a line to the log file, when there is one.
void log_message(const ReconstructionSettings& settings, const std::string& text) {
    if (settings.log_file.empty()) return;
    std::FILE* file = std::fopen(zol::fs::join_path(settings.scene_path, settings.log_file).c_str(), "a");
    if (!file) return;
    const std::time_t now = std::time(nullptr);
    std::tm local{};
    char time[32];
    std::strftime(time, sizeof time, "%Y-%m-%d %H:%M:%S", localtime_r(&now, &local));
    std::fprintf(file, "%s  %s\n", time, text.c_str());
    std::fclose(file);
}

/// The matches of an earlier run on this scene, when they are whole and still those of its views.
bool loadPrebundle(const std::string& path, size_t views, ViewportList& viewports, PairwiseMatching& matching) {
    if (!zol::fs::file_exists(path)) return false;
    try {
        logLine("Loading pairwise matching from file...");
        load_prebundle_from_file(path, viewports, matching);
        if (viewports.size() == views) return true;
        logLine("The file belongs to other views; matching them anew.");
    } catch (const std::exception& error) {
        logLine(std::string(error.what()) + "; matching anew.");
    }
    viewports.clear(), matching.clear();
    return false;
}

/// Gives each view the lens of its frame, from whose principal point its positions count from now on.
void calibrate(const std::vector<FrameData>& frames, ViewportList& viewports, std::vector<SurveyPoint>& survey) {
    std::vector<Eigen::Vector2f> offsets;
    for (size_t i = 0; i < frames.size(); ++i) {
        const Camera2& camera = frames[i].camera;
        const Eigen::Vector2f size(float(camera.imageWidth), float(camera.imageHeight)), principal(camera.intrinsics(0, 2), camera.intrinsics(1, 2));
        viewports[i].focal_length = camera.intrinsics(0, 0) / size.maxCoeff();
        viewports[i].principal_point = principal.cwiseQuotient(size);
        offsets.push_back((principal + Eigen::Vector2f(0.5f, 0.5f) - size / 2) / size.maxCoeff());   // pixel 0 has its centre at 0
        for (Eigen::Vector2f& position : viewports[i].features.positions) position -= offsets.back();
    }
    for (SurveyPoint& point : survey)
        for (SurveyObservation& observation : point.observations) observation.pos -= offsets.at(size_t(observation.view_id));
}

/// Places one view after another until none is left that fits.
void addViews(Incremental& incremental, const ReconstructionSettings& settings, size_t views, const Job& job) {
    size_t registered = 2, skipped = 0;
    auto adjust = [&](bool restore) {
        incremental.triangulate_new_tracks(settings.min_views_per_track);
        if (restore) incremental.restore_tracks_for_views();
        logLine("Running full bundle adjustment...");
        incremental.bundle_adjustment_full(job);
        incremental.invalidate_large_error_tracks();
        skipped = 0;
    };
    for (;;) {
        if (!job.report(float(registered) / float(views))) throw Cancelled();
        std::vector<int> candidates;
        incremental.find_next_views(&candidates);
        const auto added = std::find_if(candidates.begin(), candidates.end(), [&](int id) {
            logFormat("Adding next view ID %d (%zu of %zu)...", id, registered + 1, views);
            return incremental.reconstruct_next_view(id);
        });
        if (added == candidates.end()) {
            if (!skipped) break;
            adjust(false);   // the views that failed get another chance
            continue;
        }
        logLine("Running single camera bundle adjustment...");
        incremental.bundle_adjustment_single_cam(*added);
        ++registered;
        const size_t limit = settings.always_full_ba ? 0 : std::min<size_t>(registered / 10, 100);
        if (skipped < limit) logFormat("Skipping full bundle adjustment (skipping %zu views).", limit), ++skipped;
        else adjust(true);
    }
    // The last adjustment still counted the wrong tracks that it then uncovered.
    for (int round = 0; round < 2; ++round) {
        incremental.bundle_adjustment_full(job);
        incremental.invalidate_large_error_tracks();
    }
    logLine("No valid next view.");
    logLine("SfM reconstruction finished.");
}

/// World from camera; none for a view without a place.
RefinedPoses posesOf(const ViewportList& viewports) {
    RefinedPoses poses(viewports.size());
    for (size_t i = 0; i < viewports.size(); ++i) {
        if (!viewports[i].pose.is_valid()) continue;
        poses[i] = Eigen::Matrix4f::Identity();
        poses[i]->topLeftCorner<3, 3>() = viewports[i].pose.R.transpose().cast<float>();
        poses[i]->topRightCorner<3, 1>() = viewports[i].pose.center().cast<float>();
    }
    return poses;
}

/// Brings a reconstruction to the size and the place of the scan.
void placeInScan(const std::vector<FrameData>& frames, const TrackList& tracks, const ViewportList& viewports, bool sensor_offset, Incremental& incremental) {
    if (const double metres = metres_per_unit(viewports, tracks, frames, sensor_offset); metres > 0) incremental.scale_scene(metres);
    const RefinedPoses before = posesOf(viewports);
    RefinedPoses after = before;
    if (!fitToRecordedPath(after, frames)) return;
    const size_t any = size_t(std::find_if(before.begin(), before.end(), [](auto& pose) { return bool(pose); }) - before.begin());
    const Eigen::Matrix3d turn = (after[any]->topLeftCorner<3, 3>() * before[any]->topLeftCorner<3, 3>().transpose()).cast<double>();
    incremental.move_scene(turn, after[any]->topRightCorner<3, 1>().cast<double>() - turn * before[any]->topRightCorner<3, 1>().cast<double>());
}

/// Takes out views that the recorded path contradicts, unless so many points hold them that the record must be wrong.
void removeDoubtfulViews(const std::vector<FrameData>& frames, const TrackList& tracks, ViewportList& viewports) {
    constexpr long convincing = 100;
    RefinedPoses poses = posesOf(viewports);
    if (!fitToRecordedPath(poses, frames)) return;
    for (const size_t i : contradictedPoses(poses, frames)) {
        const auto& ids = viewports[i].track_ids;
        const long points = std::count_if(ids.begin(), ids.end(), [&](int id) { return id >= 0 && tracks[size_t(id)].is_valid(); });
        if (points >= convincing) continue;
        logFormat("View %zu stands apart from its neighbours by %ld points only; left out.", i, points);
        viewports[i].pose = {};
    }
}

Incremental::Options optionsOf(const ReconstructionSettings& settings) {
    Incremental::Options options;
    options.track_error_threshold_factor = double(settings.track_error_factor);
    options.new_track_error_threshold = double(settings.new_track_max_error);
    options.ba_fixed_intrinsics = settings.fixed_intrinsics;
    options.verbose_output = true;
    options.verbose_ba = settings.verbose_ba;
    return options;
}

/// What grows from one pair of views.
struct Attempt {
    ViewportList viewports;
    TrackList tracks;
    std::vector<SurveyPoint> survey;
    Incremental incremental;

    Attempt(const ReconstructionSettings& settings, const ViewportList& viewports, const TrackList& tracks, const std::vector<SurveyPoint>& survey)
        : viewports(viewports), tracks(tracks), survey(survey), incremental(optionsOf(settings)) {}

    size_t placed() const {
        return size_t(std::count_if(viewports.begin(), viewports.end(), [](const Viewport& viewport) { return viewport.pose.is_valid(); }));
    }
    void run(const InitialPair::Result& pair, const ReconstructionSettings& settings, const std::vector<FrameData>& frames, const Job& job) {
        logFormat("Using views %d and %d as initial pair.", pair.view_1_id, pair.view_2_id);
        viewports[size_t(pair.view_1_id)].pose = pair.view_1_pose;
        viewports[size_t(pair.view_2_id)].pose = pair.view_2_pose;
        incremental.initialize(&viewports, &tracks, &survey);
        incremental.triangulate_new_tracks(2);
        incremental.invalidate_large_error_tracks();
        logLine("Running full bundle adjustment...");
        incremental.bundle_adjustment_full(job);
        addViews(incremental, settings, viewports.size(), job);
        removeDoubtfulViews(frames, tracks, viewports);
    }
};

Result<Report> reconstruct(const ReconstructionSettings& settings, const Job& job) {
    const Stopwatch whole;
    const std::shared_ptr<zol::Scene> scene = zol::Scene::load(settings.scene_path);
    const size_t views = scene->get_views().size();
    if (views < 2) return Failure{views ? "The scan has only one photograph" : "The scan has no photographs"};
    std::vector<SurveyPoint> survey;
    if (!settings.survey_file.empty()) load_survey_from_file(settings.survey_file, survey);
    for (const SurveyPoint& point : survey)
        for (const SurveyObservation& observation : point.observations)
            if (observation.view_id < 0 || size_t(observation.view_id) >= views) return Failure{"The survey file names a view that doesn't exist"};

    ViewportList viewports;
    PairwiseMatching matching;
    const std::string prebundle = zol::fs::join_path(settings.scene_path, settings.prebundle_file);
    if (!loadPrebundle(prebundle, views, viewports, matching)) {
        log_message(settings, "Starting feature matching.");
        features_and_matching(*scene, settings, viewports, matching, job.part(0, matched));
        if (job.cancelled()) throw Cancelled();
        logLine("Saving pre-bundle to file...");
        save_prebundle_to_file(viewports, matching, prebundle);
    }
    if (settings.skip_sfm) {
        logLine("Prebundle finished, skipping SfM. Exiting.");
        return Report{views, 0, 0, whole.seconds()};
    }
    scene->cache_cleanup();
    if (matching.empty()) return Failure{"No matching image pairs"};

    const std::vector<FrameData> frames = LoadAll(settings.frames_path, settings.frames_path, settings.frames_path, true, false);
    if (frames.size() != views) return Failure{"The scene has other photographs than the scan"};
    calibrate(frames, viewports, survey);

    log_message(settings, "Starting incremental SfM.");
    const Stopwatch reconstruction;
    TrackList tracks;
    Tracks({.verbose_output = true}).compute(matching, &viewports, &tracks);
    logFormat("Created a total of %zu tracks.", tracks.size());
    for (Viewport& viewport : viewports) viewport.features.colors = {};
    matching = {};

    const bool search = settings.initial_pair_1 < 0 || settings.initial_pair_2 < 0;
    InitialPair::Options pairOptions;
    pairOptions.verbose_output = search;
    const InitialPair initialPair(pairOptions, viewports, tracks);
    const std::vector<InitialPair::Result> pairs = search ? initialPair.compute_pairs(mostBeginnings, job.part(matched, started))
                                                          : std::vector{initialPair.compute_pair_for_views(settings.initial_pair_1, settings.initial_pair_2)};
    if (job.cancelled()) throw Cancelled();

    std::unique_ptr<Attempt> best;
    for (const InitialPair::Result& pair : pairs) {
        auto attempt = std::make_unique<Attempt>(settings, viewports, tracks, survey);
        attempt->run(pair, settings, frames, job.part(started, 0.98f));
        if (!best || attempt->placed() > best->placed()) best = std::move(attempt);
        if (3 * best->placed() >= 2 * views) break;
    }
    logFormat("SfM reconstruction took %lld ms.", reconstruction.milliseconds());
    log_message(settings, "SfM reconstruction took " + std::to_string(reconstruction.milliseconds()) + "ms.");
    const size_t placed = best ? best->placed() : 0;
    if (placed < fewestPlaced || 3 * placed < views) return Failure{tooLittle};
    Incremental& incremental = best->incremental;
    if (settings.normalize_scene) {
        logLine("Normalizing scene...");
        incremental.normalize_scene();
    } else if (!incremental.is_survey_aligned()) {
        placeInScan(frames, best->tracks, best->viewports, settings.sensor_offset, incremental);
    }
    logLine("Creating bundle data structure...");
    const std::shared_ptr<zol::Bundle> bundle = incremental.create_bundle();
    if (bundle->features.size() < fewestPoints) return Failure{tooLittle};
    if (job.cancelled()) throw Cancelled();
    bundle::save_zol_bundle(*bundle, zol::fs::join_path(settings.scene_path, "synth_0.out"));
    log_message(settings, "SfM reconstruction done.\n");
    job.report(1);
    return Report{views, placed, bundle->features.size(), whole.seconds()};
}
}

Result<Report> sfm_reconstruct(const ReconstructionSettings& settings, const Job& job) try {
    Result<Report> report = reconstruct(settings, job);
    if (!report) logLine(report.reason());
    return report;
} catch (const Cancelled&) {
    return Failure::cancelled();
} catch (const std::exception& error) {
    logLine(error.what());
    return Failure{error.what()};
}

}

Result<sfm::Report> run_sfm(const std::string& scene_folder, const std::string& scan_folder, bool sensor_offset, const Job& job) {
    sfm::ReconstructionSettings settings;
    settings.scene_path = zol::fs::sanitize_path(scene_folder);
    settings.frames_path = scan_folder;
    settings.sensor_offset = sensor_offset;
    return sfm::sfm_reconstruct(settings, job);
}
