/*
 * Turns the photographs of a scan into placed cameras and points and saves them as a bundle.
 * `reconstruct` loads or computes the matches, calibrates the views, drops matches between
 * different places and passes the rest to reconstructGroups. There each Group of joined views is
 * numbered on its own, `grow` tries several initial pairs as Attempts and keeps the one that
 * places most views, and `append` renumbers the outcome into the whole scene. Cancelling travels
 * up as the exception Cancelled, which sfm_reconstruct turns into a result.
 */
#include "core/sfm/Reconstruction.h"

#include "core/base/Log.h"
#include "core/geometry/Bundle.h"
#include "core/geometry/FrameLoader.h"
#include "core/geometry/PairsInView.h"
#include "core/geometry/PoseCorrections.h"
#include "core/scene/Files.h"
#include "core/scene/Scene.h"
#include "core/sfm/DifferentPlaces.h"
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
#include <numeric>

namespace sfm {

namespace {
constexpr size_t mostBeginnings = 10, fewestPlaced = 3, fewestPoints = 100;
constexpr size_t muchPlaced = 100, fewestInGroup = 20;   // views
const char* const tooLittle = "The photographs show too little of the same";

// Not derived from std::exception, so that handlers for errors let it pass.
struct Cancelled {};

// Runs from its construction, by a clock that changes to the system time don't touch.
class Stopwatch {
public:
    double seconds() const { return std::chrono::duration<double>(std::chrono::steady_clock::now() - start_).count(); }
    long long milliseconds() const { return static_cast<long long>(seconds() * 1000); }

private:
    std::chrono::steady_clock::time_point start_ = std::chrono::steady_clock::now();
};

/// Adds a line to the log file, when there is one.
void log_message(const ReconstructionSettings& settings, const std::string& text) {
    // The file is opened and closed for each line, so what has been logged is there even if the
    // run ends abruptly. A file that can't be opened is passed over, as logging must not stop a
    // reconstruction.
    if (settings.log_file.empty()) return;
    std::FILE* file = std::fopen(zol::fs::join_path(settings.scene_path, settings.log_file).c_str(), "a");
    if (!file) return;
    const std::time_t now = std::time(nullptr);
    std::tm local{};
    char time[32];
    // The text takes 19 characters and its end, well within the 32. localtime_r writes into
    // `local` rather than into storage shared between threads.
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
    // A file with another number of views has already filled both lists; matching has to begin
    // with empty ones.
    viewports.clear(), matching.clear();
    return false;
}

/// Gives each view the lens of its frame, from whose principal point its positions count from now on.
void calibrate(const std::vector<FrameData>& frames, ViewportList& viewports, std::vector<SurveyPoint>& survey) {
    // Has to run just once for a set of views, since it shifts the positions in place. Views and
    // frames go by the same index.
    std::vector<Eigen::Vector2f> offsets;
    for (size_t i = 0; i < frames.size(); ++i) {
        const Camera2& camera = frames[i].camera;
        const Eigen::Vector2f size(float(camera.imageWidth), float(camera.imageHeight)), principal(camera.intrinsics(0, 2), camera.intrinsics(1, 2));
        viewports[i].focal_length = camera.intrinsics(0, 0) / size.maxCoeff();
        viewports[i].principal_point = principal.cwiseQuotient(size);
        // Positions count from the image's centre in units of its longer side. With 4000 by 3000
        // pixels and the principal point at (2010, 1490), the offset is (10.5 / 4000, -9.5 /
        // 4000), or (0.002625, -0.002375).
        offsets.push_back((principal + Eigen::Vector2f(0.5f, 0.5f) - size / 2) / size.maxCoeff());   // pixel 0 has its centre at 0
        for (Eigen::Vector2f& position : viewports[i].features.positions) position -= offsets.back();
    }
    // Surveyed positions need the same shift, or they would no longer fit the features of their
    // view.
    for (SurveyPoint& point : survey)
        for (SurveyObservation& observation : point.observations) observation.pos -= offsets.at(size_t(observation.view_id));
}

/// Places one view after another until none is left that fits.
void addViews(Incremental& incremental, const ReconstructionSettings& settings, size_t views, const Job& job) {
    // The initial pair is placed already. `skipped` counts the views added since the last full
    // adjustment.
    size_t registered = 2, skipped = 0;
    // New tracks come first so that the adjustment can use them, and wrong ones are sorted out
    // after it, by the errors that remain. The caller has to fetch the candidates anew afterwards.
    auto adjust = [&](bool restore) {
        incremental.triangulate_new_tracks(settings.min_views_per_track);
        if (restore) incremental.restore_tracks_for_views();
        logLine("Running full bundle adjustment...");
        incremental.bundle_adjustment_full(job);
        incremental.invalidate_large_error_tracks();
        skipped = 0;
    };
    std::vector<int> candidates;   // best first; only an adjustment changes what they see
    incremental.find_next_views(&candidates);
    for (;;) {
        // A report that returns false is a request to stop.
        if (!job.report(float(registered) / float(views))) throw Cancelled();
        // Tries the candidates in order and stops at the first that can be placed.
        const auto added = std::find_if(candidates.begin(), candidates.end(), [&](int id) {
            logFormat("Adding next view ID %d (%zu of %zu)...", id, registered + 1, views);
            return incremental.reconstruct_next_view(id);
        });
        if (added == candidates.end()) {
            // No view has been added since the last full adjustment, so another one would offer
            // the same candidates again. This is where the loop ends.
            if (!skipped) break;
            adjust(false);   // the views that failed get another chance
            incremental.find_next_views(&candidates);
            continue;
        }
        logLine("Running single camera bundle adjustment...");
        incremental.bundle_adjustment_single_cam(*added);
        // Those before the added view have failed and go too. They can return when the list is
        // next fetched. An emptied list leads to the branch above, which adjusts and fetches.
        candidates.erase(candidates.begin(), added + 1);
        ++registered;
        // The larger the reconstruction, the rarer the costly full adjustment. Below 10 views each
        // new one brings it; at 35 the limit is 3, so three views go without and the fourth brings
        // it; from 1000 on the limit stays at 100.
        const size_t limit = settings.always_full_ba ? 0 : std::min<size_t>(registered / 10, 100);
        if (skipped < limit) {
            logFormat("Skipping full bundle adjustment (skipping %zu views).", limit), ++skipped;
            continue;
        }
        adjust(true);
        incremental.find_next_views(&candidates);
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
        // A view's pose leads from the world into the camera. Its inverse has the transposed
        // rotation and, in place of the translation, the camera's centre.
        poses[i]->topLeftCorner<3, 3>() = viewports[i].pose.R.transpose().cast<float>();
        poses[i]->topRightCorner<3, 1>() = viewports[i].pose.center().cast<float>();
    }
    return poses;
}

/// Brings a reconstruction to the size and the place of the scan.
void placeInScan(const std::vector<FrameData>& frames, const TrackList& tracks, const ViewportList& viewports, bool sensor_offset, Incremental& incremental) {
    // Scaling comes first, because the poses read next must already have their final size. Without
    // a positive scale the size stays as it is.
    if (const double metres = metres_per_unit(viewports, tracks, frames, sensor_offset); metres > 0) incremental.scale_scene(metres);
    const RefinedPoses before = posesOf(viewports);
    RefinedPoses after = before;
    if (!fitToRecordedPath(after, frames)) return;
    // The fit moves the whole path as one piece, so a single placed view is enough to tell the
    // motion.
    const size_t any = size_t(std::find_if(before.begin(), before.end(), [](auto& pose) { return bool(pose); }) - before.begin());
    const Eigen::Matrix3d turn = (after[any]->topLeftCorner<3, 3>() * before[any]->topLeftCorner<3, 3>().transpose()).cast<double>();
    // The shift is what the turn leaves over. If a centre at (1, 0, 0) is turned to (0, 1, 0) and
    // belongs at (5, 1, 0), the shift is (5, 0, 0).
    incremental.move_scene(turn, after[any]->topRightCorner<3, 1>().cast<double>() - turn * before[any]->topRightCorner<3, 1>().cast<double>());
}

/// Takes out views that the recorded path contradicts, unless so many points hold them that the record must be wrong.
void removeDoubtfulViews(const std::vector<FrameData>& frames, const TrackList& tracks, ViewportList& viewports) {
    constexpr long convincing = 100;
    // A copy is fitted to the record; the views themselves aren't moved here.
    RefinedPoses poses = posesOf(viewports);
    if (!fitToRecordedPath(poses, frames)) return;
    for (const size_t i : contradictedPoses(poses, frames)) {
        const auto& ids = viewports[i].track_ids;
        // Negative ids lead to no track, and tracks that were invalidated don't hold a view.
        const long points = std::count_if(ids.begin(), ids.end(), [&](int id) { return id >= 0 && tracks[size_t(id)].is_valid(); });
        if (points >= convincing) continue;
        logFormat("View %zu stands apart from its neighbours by %ld points only; left out.", i, points);
        // Without a pose the view counts as not placed, so reconstructGroups can try it again in
        // another group.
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

/// Some views of a scene with all that their reconstruction needs, numbered on their own.
struct Group {
    // Position i here is view i of the group; `append` uses this list to find the way back.
    std::vector<int> views;   ///< their numbers in the scene
    std::vector<FrameData> frames;
    ViewportList viewports;
    TrackList tracks;

    Group(std::vector<int> some, const std::vector<FrameData>& allFrames, const ViewportList& allViewports,
          const PairwiseMatching& matching)
        : views(std::move(some)) {
        // From scene number to group number, -1 for views outside. With views 4, 7 and 9, the pair
        // (7, 9) becomes (1, 2), and (7, 5) is dropped.
        std::vector<int> numbers(allViewports.size(), -1);
        for (const int view : views) {
            // The size before the view is added is the index that it is about to get.
            numbers[size_t(view)] = int(viewports.size());
            viewports.push_back(allViewports[size_t(view)]);
            frames.push_back(allFrames[size_t(view)]);
        }
        PairwiseMatching own;
        for (const TwoViewMatching& pair : matching) {
            const int first = numbers[size_t(pair.view_1_id)], second = numbers[size_t(pair.view_2_id)];
            if (first >= 0 && second >= 0) own.push_back({first, second, pair.matches});
        }
        Tracks({.verbose_output = true}).compute(own, &viewports, &tracks);
        logFormat("Created a total of %zu tracks.", tracks.size());
        // Dropped only after the tracks are made. Each Attempt copies the views, so this spares
        // the colours in every copy.
        for (Viewport& viewport : viewports) viewport.features.colors = {};
    }
};

// Both numbers have to be given; a negative one means that the pair is to be searched for.
bool hasGivenPair(const ReconstructionSettings& settings) { return settings.initial_pair_1 >= 0 && settings.initial_pair_2 >= 0; }

/// What grows from one pair of views.
struct Attempt {
    // Copies of the group's lists, so that an attempt can change them and the next still starts
    // from the same state.
    ViewportList viewports;
    TrackList tracks;
    std::vector<SurveyPoint> survey;
    // Works on the members above through the pointers that `run` hands it, so an Attempt must not
    // move afterwards. That is why `grow` keeps it behind a unique_ptr.
    Incremental incremental;

    Attempt(const ReconstructionSettings& settings, const Group& group, const std::vector<SurveyPoint>& survey)
        : viewports(group.viewports), tracks(group.tracks), survey(survey), incremental(optionsOf(settings)) {}

    bool has(int view) const { return viewports[size_t(view)].pose.is_valid(); }
    size_t placed() const {
        return size_t(std::count_if(viewports.begin(), viewports.end(), [](const Viewport& viewport) { return viewport.pose.is_valid(); }));
    }
    void run(const InitialPair::Result& pair, const ReconstructionSettings& settings, const Group& group, const Job& job) {
        logFormat("Using views %d and %d as initial pair.", group.views[size_t(pair.view_1_id)], group.views[size_t(pair.view_2_id)]);
        // Both poses have to stand before `initialize` and the first triangulation, which has no
        // other cameras to work with.
        viewports[size_t(pair.view_1_id)].pose = pair.view_1_pose;
        viewports[size_t(pair.view_2_id)].pose = pair.view_2_pose;
        incremental.initialize(&viewports, &tracks, &survey);
        // Only two views are placed yet, so two must do here; addViews asks for the number in the
        // settings.
        incremental.triangulate_new_tracks(2);
        incremental.invalidate_large_error_tracks();
        logLine("Running full bundle adjustment...");
        incremental.bundle_adjustment_full(job);
        addViews(incremental, settings, viewports.size(), job);
        // Comes last, so that `placed` no longer counts the views taken out when attempts are
        // compared.
        removeDoubtfulViews(group.frames, tracks, viewports);
    }
};

/// The best that grows from the views' own beginnings. Null when there is none.
std::unique_ptr<Attempt> grow(const Group& group, const std::vector<SurveyPoint>& survey, const ReconstructionSettings& settings,
                              const Job& job) {
    const bool search = !hasGivenPair(settings);
    InitialPair::Options options;
    options.verbose_output = search;
    const InitialPair initialPair(options, group.viewports, group.tracks);
    // Given views are numbered in the scene. That fits here because reconstructGroups then makes
    // one group of all views, in which both numberings agree.
    const auto pairs = search ? initialPair.compute_pairs(mostBeginnings, job.part(0, 0.1f))
                              : std::vector{initialPair.compute_pair_for_views(settings.initial_pair_1, settings.initial_pair_2)};
    if (job.cancelled()) throw Cancelled();
    std::unique_ptr<Attempt> best;
    for (const InitialPair::Result& pair : pairs) {
        const bool known = best && best->has(pair.view_1_id) && best->has(pair.view_2_id);
        // A pair that the best attempt has placed would lead to much the same views. Below 100
        // placed views it is tried nevertheless, since another beginning may get further.
        if (known && best->placed() >= muchPlaced) continue;   // would grow the same
        auto attempt = std::make_unique<Attempt>(settings, group, survey);
        attempt->run(pair, settings, group, job.part(0.1f, 1));
        // Of attempts with equally many views the earlier stays.
        if (!best || attempt->placed() > best->placed()) best = std::move(attempt);
        // Two thirds of the group are enough to stop trying: 20 of 30 views give 60 ≥ 60.
        if (3 * best->placed() >= 2 * group.views.size()) break;
    }
    return best;
}

/// The views that matches join, directly or through others; the largest group first.
std::vector<std::vector<int>> joinedViews(const std::vector<uint8_t>& wanted, const PairwiseMatching& matching) {
    // Each view starts as its own parent. Every match between two wanted views hangs the root of
    // one under that of the other, until views joined by any chain share a root.
    std::vector<int> parents(wanted.size());
    std::iota(parents.begin(), parents.end(), 0);
    // Links each view on the way to its grandparent, which shortens the chain for later calls.
    auto root = [&](int view) {
        while (parents[size_t(view)] != view) view = parents[size_t(view)] = parents[size_t(parents[size_t(view)])];
        return view;
    };
    for (const TwoViewMatching& pair : matching)
        if (wanted[size_t(pair.view_1_id)] && wanted[size_t(pair.view_2_id)]) parents[size_t(root(pair.view_1_id))] = root(pair.view_2_id);
    // One list for each possible root, most of them staying empty. Five wanted views with the
    // pairs (0, 1) and (1, 3) give {0, 1, 3}, {2} and {4}: a view without matches is a group by
    // itself.
    std::vector<std::vector<int>> groups(wanted.size());
    for (size_t view = 0; view < wanted.size(); ++view)
        if (wanted[view]) groups[size_t(root(int(view)))].push_back(int(view));
    // Stable, so that groups of equal size keep their order and each run treats them alike.
    std::stable_sort(groups.begin(), groups.end(), [](auto& a, auto& b) { return a.size() > b.size(); });
    std::erase_if(groups, [](auto& group) { return group.empty(); });
    return groups;
}

/// Whether the cameras lie about where the records have them, as they must for the records to tell how groups lie.
bool liesOnRecordedPath(const ViewportList& viewports, const std::vector<FrameData>& frames) {
    // Compares positions directly, so the views must have gone through placeInScan before.
    constexpr double near = 0.3;   // metres
    size_t placed = 0, there = 0;
    for (size_t i = 0; i < viewports.size(); ++i) {
        if (!viewports[i].pose.is_valid()) continue;
        ++placed;
        there += (viewports[i].pose.center() - frames[i].camera.position.cast<double>()).norm() < near;
    }
    // More than three quarters have to be near: of 20 placed views 16 are enough, 15 are not. With
    // no view placed the answer is no.
    return 4 * there > 3 * placed;
}

void append(zol::Bundle& whole, const zol::Bundle& part, const std::vector<int>& views) {
    // Only placed cameras are carried over. `whole` must already have an entry for each view of
    // the scene.
    for (size_t i = 0; i < views.size(); ++i)
        if (part.cameras[i].is_placed()) whole.cameras[size_t(views[i])] = part.cameras[i];
    // Taken by value, because the view numbers in its refs change from the group's to the scene's.
    for (zol::Bundle::Feature3D feature : part.features) {
        for (auto& seen : feature.refs) seen.view_id = views[size_t(seen.view_id)];
        whole.features.push_back(std::move(feature));
    }
}

/// Reconstructs the views, those that no photograph joins with others as a group of their own.
void reconstructGroups(const std::vector<FrameData>& frames, const ViewportList& viewports, const PairwiseMatching& matching,
                       const std::vector<SurveyPoint>& survey, const ReconstructionSettings& settings, zol::Bundle& whole, Report& report,
                       const Job& job) {
    // Only the scan's own path tells how groups lie, and given views are numbered in the whole scene.
    const bool together = !survey.empty() || settings.normalize_scene || hasGivenPair(settings);
    const size_t count = viewports.size();
    std::vector<uint8_t> open(count, 1);
    std::vector<std::vector<int>> groups = joinedViews(open, matching);
    // The groups are sorted, so if the second is too small all later ones are as well, and
    // everything is treated as one group. Numbering it from 0 makes its numbers those of the
    // scene.
    if (together || groups.size() < 2 || groups[1].size() < fewestInGroup) {
        groups.resize(1);
        groups[0].resize(count);
        std::iota(groups[0].begin(), groups[0].end(), 0);
    }
    size_t done = 0;
    while (!groups.empty()) {
        const std::vector<int> views = std::move(groups.front());
        groups.erase(groups.begin());
        // Sorted by size, so no later group is larger. Until one group has been accepted, small
        // ones still get their chance.
        if (report.groups && views.size() < fewestInGroup) break;
        const Group group(views, frames, viewports, matching);
        const auto found = grow(group, survey, settings, job.part(float(done) / float(count), float(done + views.size()) / float(count)));
        const size_t placed = found ? found->placed() : 0;
        // The first group may be as small as 3 views; each further one needs 20, to be worth
        // adding to what is there.
        if (placed < (report.groups ? fewestInGroup : fewestPlaced)) {
            done += views.size();
            continue;
        }
        Incremental& incremental = found->incremental;
        if (settings.normalize_scene) {
            logLine("Normalizing scene...");
            incremental.normalize_scene();
        } else if (!incremental.is_survey_aligned()) {
            // A survey has already given the scene its size and place, and a normalized scene
            // wants neither from the scan.
            placeInScan(group.frames, found->tracks, found->viewports, settings.sensor_offset, incremental);
        }
        // Only placed views count as done, since the others come back in later groups. Thus
        // progress never passes the number of views.
        done += placed;
        std::vector<uint8_t> rest(count);
        for (size_t i = 0; i < views.size(); ++i) rest[size_t(views[i])] = !found->has(int(i));
        // The first group is accepted as it lies. A further one must lie on the recorded path, as
        // nothing else relates it to the first; otherwise its cameras and points are left out.
        if (!report.groups || liesOnRecordedPath(found->viewports, group.frames)) {
            append(whole, *incremental.create_bundle(), views);
            report.placed += placed;
            ++report.groups;
        }
        if (together) break;
        // What this group left unplaced is grouped anew by the matches among those views alone.
        // Each round takes views away, so the loop ends; sorting again keeps the largest in front,
        // as the check above expects.
        for (auto& more : joinedViews(rest, matching)) groups.push_back(std::move(more));
        std::stable_sort(groups.begin(), groups.end(), [](auto& a, auto& b) { return a.size() > b.size(); });
    }
}

Result<Report> reconstruct(const ReconstructionSettings& settings, const Job& job) {
    const Stopwatch whole;
    const std::shared_ptr<zol::Scene> scene = zol::Scene::load(settings.scene_path);
    const size_t views = scene->get_views().size();
    if (views < 2) return Failure{views ? "The scan has only one photograph" : "The scan has no photographs"};
    std::vector<SurveyPoint> survey;
    if (!settings.survey_file.empty()) load_survey_from_file(settings.survey_file, survey);
    // Checked before `calibrate` uses these ids as indices.
    for (const SurveyPoint& point : survey)
        for (const SurveyObservation& observation : point.observations)
            if (observation.view_id < 0 || size_t(observation.view_id) >= views) return Failure{"The survey file names a view that doesn't exist"};
    const LoadedFrames frames = LoadAll(settings.frames_path, settings.frames_path, settings.frames_path, true, false);
    frames.tell(job);
    // From here on view i and frame i are taken to be the same photograph.
    if (frames.size() != views) return Failure{"The scene has other photographs than the scan"};

    Report report{.photographs = views};
    ViewportList viewports;
    PairwiseMatching matching;
    // With loaded matches the reconstruction gets nearly the whole progress bar. Otherwise the
    // share follows the expected seconds: 85 for matching and 0.15 for each of 100 views give 85 /
    // (85 + 15) = 0.85.
    float matched = 0.02f;   // of the whole run, by the time that it takes
    const std::string prebundle = zol::fs::join_path(settings.scene_path, settings.prebundle_file);
    if (!loadPrebundle(prebundle, views, viewports, matching)) {
        log_message(settings, "Starting feature matching.");
        const std::vector<ImagePair> pairs = pairsInView(frames, job.part(0, 0.02f));
        report.compared = pairs.size();
        logFormat("%zu of %zu pairs of views can show the same.", pairs.size(), views * (views - 1) / 2);
        const double matching_seconds = secondsToMatch(views, pairs.size());
        matched = float(matching_seconds / (matching_seconds + 0.15 * double(views)));
        features_and_matching(*scene, pairs, settings, viewports, matching, job.part(0.02f, matched));
        // Has to come before saving, or a later run would load matches that were broken off as if
        // they were whole.
        if (job.cancelled()) throw Cancelled();
        logLine("Saving pre-bundle to file...");
        // Saved before `calibrate` shifts the positions, so that loaded and fresh matches go
        // through the same steps afterwards.
        save_prebundle_to_file(viewports, matching, prebundle);
    }
    if (settings.skip_sfm) {
        logLine("Prebundle finished, skipping SfM. Exiting.");
        report.seconds = whole.seconds();
        return report;
    }
    scene->cache_cleanup();
    if (matching.empty()) return Failure{"No matching image pairs"};
    // Must precede the grouping, because each Group takes copies of the views with their lenses
    // and shifted positions.
    calibrate(frames, viewports, survey);
    removeDifferentPlaces(frames, viewports, settings.sensor_offset, matching);

    log_message(settings, "Starting incremental SfM.");
    const Stopwatch reconstruction;
    zol::Bundle bundle;
    // `append` writes cameras by their scene number, so all entries must exist; views that are
    // never placed keep the empty one.
    bundle.cameras.resize(views);
    reconstructGroups(frames, viewports, matching, survey, settings, bundle, report, job.part(matched, 0.98f));
    logFormat("SfM reconstruction took %lld ms.", reconstruction.milliseconds());
    log_message(settings, "SfM reconstruction took " + std::to_string(reconstruction.milliseconds()) + "ms.");
    // At least a third of the views must be placed: of 90 views 30 are enough, 29 are not.
    if (3 * report.placed < views || bundle.features.size() < fewestPoints) return Failure{tooLittle};
    // The last moment to stop before the bundle is written.
    if (job.cancelled()) throw Cancelled();
    bundle::save_zol_bundle(bundle, zol::fs::join_path(settings.scene_path, "synth_0.out"));
    log_message(settings, "SfM reconstruction done.\n");
    job.report(1);
    report.points = bundle.features.size();
    report.seconds = whole.seconds();
    return report;
}
}

// The handlers belong to the whole function, so cancelling and standard exceptions from any step
// come back as a Failure. Reasons are logged here once, except for cancelling, which isn't an
// error.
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

// Sets the two folders and the sensor's offset; everything else keeps the defaults of
// ReconstructionSettings.
Result<sfm::Report> run_sfm(const std::string& scene_folder, const std::string& scan_folder, bool sensor_offset, const Job& job) {
    sfm::ReconstructionSettings settings;
    settings.scene_path = zol::fs::sanitize_path(scene_folder);
    settings.frames_path = scan_folder;
    settings.sensor_offset = sensor_offset;
    return sfm::sfm_reconstruct(settings, job);
}
