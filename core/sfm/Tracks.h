#pragma once

#include "core/sfm/Viewport.h"

namespace sfm {

/// Links the matches of all pairs into tracks: each is one point of the scene with every feature that shows it.
class Tracks {
public:
    struct Options {
        bool verbose_output = false;
    };

    explicit Tracks(const Options& options) : options_(options) {}

    /// Replaces the track list and the views' track ids. A track that shows one view two features is dropped: one of
    /// its matches must be wrong. Throws std::out_of_range for matches of views that don't exist.
    void compute(const PairwiseMatching& matching, ViewportList* viewports, TrackList* tracks) const;

private:
    static void merge_tracks(int track_1, int track_2, TrackList* tracks, ViewportList* viewports);
    static int remove_conflicting_tracks(ViewportList* viewports, TrackList* tracks);

    Options options_;
};

}
