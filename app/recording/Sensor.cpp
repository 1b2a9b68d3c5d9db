#include "app/recording/Sensor.h"

#include "app/storage/Scan.h"

#include <algorithm>

namespace capture {
namespace {
Sensor::Source simulated(const char* name, ar::SimulatedWalk walk) {
    walk.scene = ar::SimulatedScene::named(name);
    return ar::simulatedSource(walk);
}

constexpr Sensor::Kind kinds[] = {
    {"room", "Room", "To walk around in", "armchair", simulated},
    {"table", "Table", "Small things, for High Res", "cube", simulated},
    {"corridor", "Corridor", "A long way with doors", "door-open", simulated},
    {"foot", "Foot", "A foot on the floor", "sneaker", simulated},
};
}

const std::span<const Sensor::Kind> Sensor::all = kinds;

const Sensor::Kind* Sensor::kind() const {
    const auto found = std::ranges::find(kinds, scene, &Kind::name);
    return found == std::end(kinds) ? nullptr : found;
}

Sensor::Source Sensor::open(const ar::SimulatedWalk& walk, bool smooth) const {
    if (!replay.empty()) return ar::replayedSource(replay, smooth);
    if (const Kind* known = kind()) return known->open(known->name, walk);
    return Failure{"There is no scene \"" + scene + "\""};
}

Result<Sensor> Sensor::at(const ar::WorldMap& map) {
    const Sensor sensor{.scene = map.place.starts_with("scene ") ? map.place.substr(6) : ""};
    if (sensor.kind()) return sensor;
    if (!sensor.scene.empty()) return Failure{"The scan was made in the scene \"" + sensor.scene + "\", which is gone"};
    for (const auto& scan : Scan::loadAllScans())
        if (ar::placeOfScan(scan->url) == map.place) return Sensor{.scene = {}, .replay = scan->url};
    return Failure{"The scan was made from a replayed scan, which is gone"};
}

}
