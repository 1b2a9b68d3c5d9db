#include "core/mvicp/Pipeline.h"

#include "core/Fusion/Refine.h"
#include "core/base/Log.h"
#include "core/base/Parallel.h"
#include "core/meshing/SimplifyFiles.h"
#include "core/mvicp/CaptureVideo.h"
#include "core/mvicp/Centre.h"
#include "core/mvicp/FitCheck.h"
#include "core/mvicp/FrameRecords.h"
#include "core/mvicp/MultiViewIcp.h"
#include "core/mvicp/Odometry.h"
#include "core/mvicp/RelativeOffsets.h"
#include "core/tex/texture_mesh.h"

#include <algorithm>
#include <atomic>
#include <chrono>
#include <stdexcept>

namespace fs = std::filesystem;
using namespace mvicp;

namespace {
constexpr int farNeighbours[] = {1, 2, 4, 8, 10, 20, 30, 40, 50, 70, 98}, nearNeighbours[] = {1, 2, 3, 4, 6, 10};
constexpr size_t fewestFrames = 3;           // ICP works on every second one, and a surface must be seen twice
constexpr int tracksVideoRate = 15;
constexpr float leastTruncation = 4;         // voxels: a surface slips through a thinner band
constexpr uint64_t mostFaces = 2'000'000;    // that texturing has the memory for
constexpr double mostContradiction = 0.07;   // right models have 3 to 5 %, torn ones 6 to 11 %, scattered ones more than 20 %

using Frames = std::vector<FrameData>;

/// What a run took, for the log.
class StageTimes {
public:
    template <class Stage>
    auto time(const char* name, Stage&& stage) {
        struct Clock {
            StageTimes& times;
            const char* name;
            std::chrono::steady_clock::time_point start = std::chrono::steady_clock::now();
            ~Clock() { times.add(name, std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count()); }
        } clock{*this, name};
        return stage();
    }
    void add(std::string_view name, double seconds) {
        std::find_if(stages_.begin(), stages_.end(), [&](auto& one) { return name == one.first; })->second += seconds;
    }
    void report() const {
        double total = 0;
        for (const auto& [name, seconds] : stages_) total += seconds;
        for (const auto& [name, seconds] : stages_) logFormat(" %30s  -  %5.2f s   %5.2f%%", name, seconds, 100 * seconds / std::max(total, 1e-9));
        logLine(" ---------------------------------------------------------------");
        logFormat(" %30s  -  %5.2f s", "Total", total);
    }

private:
    std::vector<std::pair<const char*, double>> stages_{
        {"convert_video", 0}, {"keypoint_tracking", 0}, {"convert_keypoints_to_world", 0}, {"load_clouds", 0}, {"optimize_from_tracking", 0},
        {"optimize_rel_offsets", 0}, {"odometry", 0}, {"run_mvicp", 0}, {"meshing", 0}, {"texturing", 0}};
};

/// A stage of a run can't go on: ends it with this sentence.
struct Stop : std::runtime_error {
    using std::runtime_error::runtime_error;
};

template <class T>
T orStop(Result<T> result) {
    if (!result) throw Stop(result.reason());
    if constexpr (!std::is_void_v<T>) return std::move(*result);
}

void stopIfCancelled(const Job& job) {
    if (job.cancelled()) throw Stop(Failure::cancelled().reason);
}

/// The frames that the last ICP works on.
Frames subset(const Frames& frames, int most) {
    const size_t step = frames.size() > size_t(most) ? (frames.size() + size_t(most) - 1) / size_t(most) : 2;
    Frames some;
    for (size_t i = 0; i < frames.size(); i += step) some.push_back(frames[i]);
    logFormat(" Using %zu frames from original %zu   step = %zu", some.size(), frames.size(), step);
    return some;
}

/// Leaves out the frames that no offset joins to the largest group.
void keepJoined(Frames& frames, const RelativeOffsets& offsets, const Job& job) {
    const auto joined = largestGroup(offsets);
    const size_t count = size_t(std::count(joined.begin(), joined.end(), 1));
    if (count == frames.size()) return;
    if (2 * count < frames.size())
        throw Stop("Only " + std::to_string(count) + " of " + std::to_string(frames.size()) + " frames can be joined: the camera moved too fast, or showed too little");
    std::string names;
    Frames kept;
    for (size_t i = 0; i < frames.size(); ++i) {
        if (joined[i]) kept.push_back(std::move(frames[i]));
        else names += " " + fs::path(frames[i].jsonPath).stem().string().substr(6);
    }
    job.note(std::to_string(frames.size() - count) + " of " + std::to_string(frames.size()) + " frames can't be joined to the others and are left out:" + names);
    frames = std::move(kept);
}

/// What all ways share: the frames come in, `findPoses` places them, a model comes out.
template <class FindPoses>
SaveAnchorReturnInfo runPipeline(const MVICPRun& run, const Job& job, FindPoses&& findPoses) try {
    if (const std::string flaw = run.args.flaw(); !flaw.empty()) throw Stop(flaw);
    StageTimes times;
    const CaptureFrames loaded = orStop(load_frames(run.scan, run.output, job.part(0, 0.1f)));
    times.add("convert_video", loaded.videoSeconds);
    if (loaded.size() < fewestFrames)
        throw Stop("The scan has only " + std::string(loaded.size() == 1 ? "one complete frame" : "two complete frames") + ", too few for a model: move the camera slowly round the thing");
    stopIfCancelled(job);
    job.report(0.1f);
    const std::string pictures = loaded.pictures, records = run.output / "optimized_poses";
    Observer* observer = run.args.show_debug_3d ? run.observer : nullptr;

    const Frames placed = findPoses(loaded, observer, times);
    stopIfCancelled(job);
    const double wrong = contradiction(placed, run.args.max_depth);
    logFormat(" [mvicp] - Frames contradict each other in %.1f%% of the places that they share", 100 * wrong);
    if (wrong > mostContradiction) throw Stop("The frames don't fit together: the camera moved too fast, or showed too little");
    const fs::path earlier = run.scan / "optimized_poses";
    if (earlierFitsBetter(earlier, placed, run.args.max_depth, job.part(0.75f, 0.75f)))
        throw Stop("The earlier model stays, since its frames fit each other better. The preset \"Defaults\" fits most scans");
    orStop(write_frames_json(laidOnEarlier(placed, earlier, run.firstPlace), records));
    logLine(" [mvicp] - Wrote optimized poses out");
    job.report(0.75f);

    RefineMeshArgs meshing;
    meshing.smoothing_iterations = run.args.smoothing_iterations;
    meshing.simplification_fraction = run.args.simplification_fraction;
    meshing.voxel_size_mm = run.args.voxel_size_mm;
    meshing.truncation_dist_mm = std::max(run.args.truncation_dist_mm, leastTruncation * run.args.voxel_size_mm);
    meshing.min_confidence = 0;
    meshing.auto_set_simplification = false;
    meshing.use_weird_depth_offset = false;
    meshing.is_phone = true;
    meshing.max_depth = run.args.max_depth;
    meshing.use_medium_hq = true;
    auto mesh = times.time("meshing", [&] { return processFramesOpen3d(records, pictures, run.output, meshing, job.part(0.75f, 0.85f)); });
    if (mesh.success == 1 && mesh.numFaces > mostFaces) {   // a deep view in fine voxels
        const std::string file = run.output / "export_refined.obj";
        const float fraction = float(mostFaces) / float(mesh.numFaces);
        mesh = times.time("meshing", [&] { return SimplifyMeshFile(file, file, fraction, job.part(0.85f, 0.85f)); });
    }
    if (mesh.success != 1) throw Stop(job.reason().empty() ? "The depth makes no mesh" : job.reason());
    const auto model = times.time("texturing", [&] {
        return texture_mesh(run.output / "export_refined.obj", records, pictures, run.output, tex::TEXTURING_PHONE_BUDGET | tex::TEXTURING_TRUE_DEPTH, job.part(0.85f, 1));
    });
    if (model.success != 1) throw Stop(job.reason().empty() ? "The mesh can't be textured" : job.reason());
    times.report();
    if (observer) observer->clear();
    job.report(1);
    return model;
} catch (const std::exception& error) {
    logLine(std::string("[mvicp] ") + error.what());
    job.fail(error.what());
    if (run.observer) run.observer->clear();
    return {};
}

std::vector<MatchingCloud> loadClouds(const Frames& frames, float maxDepth, Observer* observer, const Job& job) {
    std::vector<MatchingCloud> clouds(frames.size());
    std::atomic<int> done = 0;
    parallelFor(frames.size(), [&](size_t i) {
        if (job.cancelled()) return;
        clouds[i] = load_matching_cloud(frames[i], maxDepth);
        job.report(float(++done) / float(frames.size()));
    });
    if (!observer) return clouds;
    std::vector<ShownFrame> shown;
    for (size_t i = 0; i < clouds.size(); ++i) {
        const Eigen::Matrix3f cameraFromWorld = frames[i].camera.imagePose.topLeftCorner<3, 3>().transpose();
        ShownFrame& frame = shown.emplace_back();
        frame.index = int(i), frame.worldFromCamera = frames[i].camera.imagePose, frame.showsCamera = false;
        for (const auto& point : clouds[i].points) frame.points.push_back(cameraFromWorld * point.cast<float>());
        for (const auto& normal : clouds[i].normals) frame.normals.push_back(cameraFromWorld * normal.cast<float>());
        for (const auto& colour : clouds[i].colours) frame.colours.push_back(colour.cast<float>());
    }
    observer->show(std::move(shown));
    return clouds;
}

Frames settle(const Frames& found, const MVICPArgs& args, Observer* observer, StageTimes& times, const Job& job) {
    const Frames frames = aboutTheMiddle(found, args.max_depth);
    const Frames some = subset(frames, args.mv_max_frames);
    if (!args.should_run_mv_icp) return frames;
    return times.time("run_mvicp", [&] {
        auto icp = [&](const Frames& from, const MVICPArgs& how, bool farOff, const Job& part) {
            return run_mvicp(from, how, {.neighbourOffsets = farNeighbours, .maxDepth = args.max_depth, .voxelSize = how.mv_voxel_size,
                                         .farOff = farOff}, observer, part);
        };
        if (args.mode != MVMode::Odometry) return icp(some, args, false, job);
        return icp(icp(some, args, true, job.part(0, 0.5f)), MVICPArgs(), false, job.part(0.5f, 1));
    });
}
}

SaveAnchorReturnInfo mvicp_run_all(const MVICPRun& run, const Job& job) {
    return runPipeline(run, job, [&](const CaptureFrames& frames, Observer* observer, StageTimes& times) {
        const Tracks tracks = times.time("keypoint_tracking", [&] { return run_sequential_track(frames, run.args, {}, job.part(0.1f, 0.25f)); });
        if (run.args.render_tracks_video)
            if (auto drawn = render_tracks_video(frames, tracks, run.output / "tracks.mp4", tracksVideoRate, job); !drawn) job.note("No video of the tracks: " + drawn.reason());
        stopIfCancelled(job);
        const auto points = times.time("convert_keypoints_to_world", [&] { return convert_keypoints_to_world(frames, tracks.image_keypoints); });
        job.report(0.35f);
        const RelativeOffsets offsets = [&] {
            const auto clouds = times.time("load_clouds", [&] { return loadClouds(frames, run.args.max_depth, observer, job.part(0.35f, 0.45f)); });
            return times.time("optimize_from_tracking", [&] { return optimize_from_tracking(tracks.tracks, points, clouds, frames.places, run.args, job.part(0.45f, 0.6f)); });
        }();
        stopIfCancelled(job);
        Frames placed = times.time("optimize_rel_offsets", [&] { return optimize_rel_offsets(frames, offsets); });
        keepJoined(placed, offsets, job);
        return settle(placed, run.args, observer, times, job.part(0.6f, 0.75f));
    });
}

SaveAnchorReturnInfo mvicp_run_fragments(const MVICPRun& run, const Job& job) {
    return runPipeline(run, job, [&](const Frames& frames, Observer* observer, StageTimes& times) {
        Frames some = subset(frames, run.args.mv_max_frames);
        return times.time("run_mvicp", [&] {
            // All frames show the same thing: from cameras in one place they would have to find it across twice its distance.
            parallelFor(some.size(), [&](size_t i) { some[i] = aboutTheMiddle({some[i]}, run.args.max_depth).front(); });
            MVICPArgs coarse = run.args, fine = run.args;
            coarse.translation_iters = 9, coarse.rotation_iters = 0, coarse.mv_icp_cutoff_dist = 0.085f, coarse.mv_icp_cutoff_dampen = 0.98f;
            fine.translation_iters = 5, fine.rotation_iters = 2, fine.mv_icp_cutoff_dist = 0.065f, fine.mv_icp_cutoff_dampen = 0.8f;
            const Frames settled = run_mvicp(some, coarse, {.neighbourOffsets = nearNeighbours, .maxDepth = run.args.max_depth, .voxelSize = 4 * run.args.mv_voxel_size}, observer, job.part(0.1f, 0.4f));
            return run_mvicp(aboutTheMiddle(settled, run.args.max_depth), fine, {.neighbourOffsets = farNeighbours, .maxDepth = run.args.max_depth, .voxelSize = run.args.mv_voxel_size}, observer, job.part(0.4f, 0.75f));
        });
    });
}

SaveAnchorReturnInfo mvicp_run_odometry(const MVICPRun& run, const Job& job) {
    return runPipeline(run, job, [&](const Frames& frames, Observer* observer, StageTimes& times) {
        const Frames placed = times.time("odometry", [&] { return orStop(followByOdometry(frames, run.args, observer, job.part(0.1f, 0.6f))); });
        return settle(placed, run.args, observer, times, job.part(0.6f, 0.75f));
    });
}

SaveAnchorReturnInfo run_merging(const MVICPRun&, const Job& job) {
    job.fail("There is no way to merge scans by multi-view ICP yet: choose another mode");
    return {};
}

SaveAnchorReturnInfo runMultiViewIcp(const MVICPRun& run, const Job& job) {
    switch (run.args.mode) {
        case MVMode::Normal: return mvicp_run_all(run, job);
        case MVMode::Fragments: return mvicp_run_fragments(run, job);
        case MVMode::Odometry: return mvicp_run_odometry(run, job);
        case MVMode::Merging: break;
    }
    return run_merging(run, job);
}
