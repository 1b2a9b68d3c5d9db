#include "core/mvicp/PairMatching.h"

#include "core/base/Log.h"
#include "core/base/Parallel.h"
#include "core/mvicp/RelativeOffsets.h"

#include <algorithm>
#include <atomic>

namespace mvicp {
namespace {
constexpr size_t fewestPoints = 30, fewestShared = 5;
constexpr int mostTries = 3;
constexpr int roundEnds = 3;   // frames at either end of a scan that may show the same
constexpr float goodEnough = 0.9f, farthest = 0.5f;

struct OffsetMatch {
    Eigen::Vector3d offset = Eigen::Vector3d::Zero();
    float score = -1;   ///< nothing was found
};

struct FramePair {
    int earlier, later, gap;
    std::vector<IndexPair> shared;   ///< the points that both frames see
};

/// Of the offsets that the search finds the one that lays the frames onto each other best, if it scores at least `least`.
OffsetMatch bestOffset(const OffsetSearch& search, const MatchingCloud& earlier, const MatchingCloud& later, float least) {
    std::vector<Eigen::Vector3d> offsets;
    for (const TranslationEstimate& estimate : estimate_translation(search)) offsets.push_back(estimate.offset);
    if (offsets.empty()) return {};
    const std::vector<float> scores = score_offsets(earlier.sparse, later.sparse, offsets, least);
    const size_t best = size_t(std::max_element(scores.begin(), scores.end()) - scores.begin());
    return {offsets[best], scores[best]};
}

OffsetMatch match_frame_pair(const FramePair& pair, const std::vector<WorldPoints>& points, const std::vector<MatchingCloud>& clouds, const MVICPArgs& args, bool again) {
    const MatchingCloud &earlier = clouds[size_t(pair.earlier)], &later = clouds[size_t(pair.later)];
    const Points &source = points[size_t(pair.earlier)].points, &target = points[size_t(pair.later)].points;
    const bool enoughPoints = std::min(source.size(), target.size()) >= fewestPoints;
    if (std::min(earlier.points.size(), later.points.size()) < fewestPoints || (!enoughPoints && !again)) return {};

    OffsetSearch search{.source = source, .target = target};
    search.maximumDistance = std::min(float(pair.gap) * args.max_radius_factor, farthest);
    search.mostOffsets = int(std::min<int64_t>(args.max_offsets, INT32_MAX));
    search.seed = uint32_t(pair.earlier) * 65536 + uint32_t(pair.later);
    OffsetMatch best;
    auto consider = [&](const OffsetMatch& match) {
        if (match.score > 0 && match.score > best.score) best = match;
        return match.score >= goodEnough;
    };
    if (enoughPoints && pair.shared.size() > fewestShared) {
        OffsetSearch tracked = search;
        tracked.pairs = pair.shared;
        if (consider(bestOffset(tracked, earlier, later, std::max(best.score, args.min_required_align_score)))) return best;
    }
    if (enoughPoints && consider(bestOffset(search, earlier, later, std::max(best.score, args.min_required_align_score)))) return best;
    if (pair.shared.empty() || pair.gap > 20 || (again && best.score < args.min_required_align_score)) {
        OffsetSearch cloud{.source = earlier.points, .target = later.points};
        cloud.sourceNormals = &earlier.normals, cloud.targetNormals = &later.normals, cloud.sourceColours = &earlier.colours, cloud.targetColours = &later.colours;
        cloud.maximumDistance = search.maximumDistance, cloud.mostOffsets = search.mostOffsets, cloud.seed = search.seed;
        consider(bestOffset(cloud, earlier, later, std::max(best.score, args.min_required_align_score)));
    }
    return best;
}

/// For each frame the points that it sees, by their track: the track's number with the place in the frame's list.
using SeenTracks = std::vector<std::vector<std::pair<int32_t, int32_t>>>;

SeenTracks seenTracks(const std::vector<KeypointTrack>& tracks, const std::vector<WorldPoints>& points) {
    SeenTracks seen(points.size());
    for (size_t track = 0; track < tracks.size(); ++track)
        for (const TrackObservation& sight : tracks[track])
            if (const int32_t place = points[size_t(sight.image)].ofKeypoint[size_t(sight.keypoint)]; place >= 0) seen[size_t(sight.image)].push_back({int32_t(track), place});
    return seen;
}

std::vector<IndexPair> get_pair_matches(const SeenTracks& seen, int earlier, int later) {
    std::vector<IndexPair> shared;
    auto a = seen[size_t(earlier)].begin();
    const auto end = seen[size_t(earlier)].end();
    for (const auto& [track, place] : seen[size_t(later)]) {   // both in the order of the tracks
        while (a != end && a->first < track) ++a;
        if (a != end && a->first == track) shared.push_back({a->second, place});
    }
    return shared;
}

/// `again`: with the clouds too, where points alone found nothing.
RelativeOffsets measure(const std::vector<FramePair>& pairs, const std::vector<WorldPoints>& points, const std::vector<MatchingCloud>& clouds, const MVICPArgs& args, bool again, const Job& job) {
    std::vector<OffsetMatch> found(pairs.size());
    std::atomic<int> done = 0;
    parallelFor(pairs.size(), [&](size_t i) {
        if (job.cancelled()) return;
        found[i] = match_frame_pair(pairs[i], points, clouds, args, again);
        job.report(float(++done) / float(pairs.size()));
    });

    RelativeOffsets offsets(clouds.size());
    for (size_t i = 0; i < pairs.size(); ++i) {
        logFormat(" got %5zu matches for image %4i -> %4i   score %5.2f", pairs[i].shared.size(), pairs[i].earlier, pairs[i].later, double(found[i].score));
        if (found[i].score > 0 && found[i].score >= args.min_required_align_score) offsets[size_t(pairs[i].later)].push_back({pairs[i].earlier, found[i].offset, found[i].score});
    }
    int broken = 0;
    for (size_t later = 1; later < offsets.size(); ++later)
        if (offsets[later].empty()) ++broken, logFormat(" Image: %3zu has no offsets", later);
    logFormat(" Total pairs:  %4zu   broken:  %4i   max_radius_factor:  %5.2f", pairs.size(), broken, double(args.max_radius_factor));
    return offsets;
}
}

RelativeOffsets optimize_from_tracking(const std::vector<KeypointTrack>& tracks, const std::vector<WorldPoints>& points,
                                       const std::vector<MatchingCloud>& clouds, const std::vector<int>& places, const MVICPArgs& args, const Job& job) {
    const SeenTracks seen = seenTracks(tracks, points);
    std::vector<FramePair> pairs;
    auto compare = [&](int earlier, int later) { pairs.push_back({earlier, later, places[size_t(later)] - places[size_t(earlier)], get_pair_matches(seen, earlier, later)}); };
    for (int later = 1; later < int(clouds.size()); ++later) {
        std::vector<int> gaps;
        for (const int gap : args.prev_image_idxs)
            if (gap > 0) gaps.push_back(gap);
        if (later % 10 == 0) gaps.insert(gaps.end(), {30, 50});
        for (const int gap : gaps)
            if (gap <= later) compare(later - gap, later);
    }

    // A camera that moved faster than the options allow leaves frames alone, or joins them wrongly: look farther.
    MVICPArgs farther = args;
    RelativeOffsets best;
    for (long joined = 0, count = long(clouds.size()), tries = 0; joined < count && tries < mostTries && !job.cancelled(); ++tries, farther.max_radius_factor *= 2) {
        RelativeOffsets offsets = measure(pairs, points, clouds, farther, tries > 0, job.part(float(tries) / mostTries, float(tries + 1) / mostTries));
        const auto group = largestGroup(offsets);
        if (const long together = std::count(group.begin(), group.end(), 1); together > joined) joined = together, best = std::move(offsets);
        // Who goes all round a thing ends where the scan began: that joins what a gap in between has parted.
        if (const int last = int(count) - 1; tries == 0 && joined < count && last > 2 * roundEnds)
            for (int begin = 0; begin < roundEnds; ++begin)
                for (int end = 0; end < roundEnds; ++end) compare(begin, last - end);
    }
    return best;
}

}
