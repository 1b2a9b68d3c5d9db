#include "core/sfm/Tracks.h"

#include "core/base/Log.h"

#include <algorithm>

namespace sfm {

void Tracks::compute(const PairwiseMatching& matching, ViewportList* viewports, TrackList* tracks) const {
    for (Viewport& viewport : *viewports) viewport.track_ids.assign(viewport.features.positions.size(), -1);
    if (options_.verbose_output) logLine("Propagating track IDs...");
    tracks->clear();
    for (const TwoViewMatching& pair : matching) {
        Viewport &view1 = viewports->at(size_t(pair.view_1_id)), &view2 = viewports->at(size_t(pair.view_2_id));
        for (const CorrespondenceIndex& match : pair.matches) {
            int &track1 = view1.track_ids[size_t(match.feature_1)], &track2 = view2.track_ids[size_t(match.feature_2)];
            const FeatureReference feature1{pair.view_1_id, match.feature_1}, feature2{pair.view_2_id, match.feature_2};
            if (track1 == -1 && track2 == -1) {
                track1 = track2 = int(tracks->size());
                tracks->emplace_back().features = {feature1, feature2};
            } else if (track1 == -1) {
                track1 = track2;
                (*tracks)[size_t(track2)].features.push_back(feature1);
            } else if (track2 == -1) {
                track2 = track1;
                (*tracks)[size_t(track1)].features.push_back(feature2);
            } else if (track1 != track2) {
                merge_tracks(track1, track2, tracks, viewports);
            }
        }
    }
    const int deleted = remove_conflicting_tracks(viewports, tracks);
    if (options_.verbose_output) logFormat("Removing tracks with conflicts... deleted %d tracks.", deleted);

    for (Track& track : *tracks) {
        std::array<float, 3> sum{};
        for (const FeatureReference& feature : track.features)
            for (size_t c = 0; c < 3; ++c) sum[c] += float(viewports->at(size_t(feature.view_id)).features.colors[size_t(feature.feature_id)][c]);
        for (size_t c = 0; c < 3; ++c) track.color[c] = uint8_t(sum[c] / float(track.features.size()) + 0.5f);
    }
}

void Tracks::merge_tracks(int track_1, int track_2, TrackList* tracks, ViewportList* viewports) {
    if (tracks->at(size_t(track_1)).features.size() < tracks->at(size_t(track_2)).features.size()) std::swap(track_1, track_2);
    std::vector<FeatureReference>&into = (*tracks)[size_t(track_1)].features, from = std::move((*tracks)[size_t(track_2)].features);
    (*tracks)[size_t(track_2)].features = {};
    for (const FeatureReference& feature : from) (*viewports)[size_t(feature.view_id)].track_ids[size_t(feature.feature_id)] = track_1;
    into.insert(into.end(), from.begin(), from.end());
}

int Tracks::remove_conflicting_tracks(ViewportList* viewports, TrackList* tracks) {
    int conflicts = 0;
    std::vector<int> newIds(tracks->size(), -1), seenBy(viewports->size(), -1);   // the last track that a view was seen in
    size_t kept = 0;
    for (size_t i = 0; i < tracks->size(); ++i) {
        std::vector<FeatureReference>& features = (*tracks)[i].features;
        if (features.empty()) continue;   // merged into another
        const bool conflict = std::any_of(features.begin(), features.end(), [&](const FeatureReference& feature) {
            return std::exchange(seenBy[size_t(feature.view_id)], int(i)) == int(i);
        });
        if (conflict) {
            ++conflicts;
            continue;
        }
        newIds[i] = int(kept);
        if (kept != i) (*tracks)[kept] = std::move((*tracks)[i]);
        ++kept;
    }
    tracks->resize(kept);
    for (Viewport& viewport : *viewports)
        for (int& id : viewport.track_ids)
            if (id >= 0) id = newIds[size_t(id)];
    return conflicts;
}

}
