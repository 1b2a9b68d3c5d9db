#pragma once

#include "platform/ar/WorldMap.h"
#include "platform/ar/simulated/SimulatedWalk.h"

#include <filesystem>
#include <span>
#include <string>

namespace capture {

/// What a scan is captured with: one of `all`, or a saved scan with depth that is replayed.
struct Sensor {
    using Source = Result<std::unique_ptr<ar::FrameSource>>;
    struct Kind {
        const char *name, *title, *detail, *icon;
        Source (*open)(const char* name, ar::SimulatedWalk walk);
    };
    /// The menu and the command line list them. A further sensor is one more; the `place` of its frames is "scene " and the name.
    static const std::span<const Kind> all;

    std::string scene = "room";          ///< a name in `all`
    std::filesystem::path replay = {};   ///< the scan's folder; counts when it isn't empty
    bool operator==(const Sensor&) const = default;

    /// The sensor that stands where a world map was made, so that an earlier scan can be extended. A replayed scan is
    /// looked for among all scans: not for the main thread.
    static Result<Sensor> at(const ar::WorldMap& map);
    const Kind* kind() const;   ///< null for a name that isn't there
    /// Its frames; takes up to a second. A simulated sensor walks as told; a replay may be `smooth`, as `replayedSource` tells.
    Source open(const ar::SimulatedWalk& walk, bool smooth = false) const;
};

}
