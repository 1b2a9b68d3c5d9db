#pragma once

#include "platform/ar/simulated/SimulatedScene.h"

namespace ar {

constexpr int lanes = SimulatedScene::Rays::count;
constexpr float touching = 1e-4f;   ///< metres from a surface at which a ray has met it

struct Lane {
    alignas(64) float v[lanes];
};

/// Distance of every point to the listed solids, the room not among them, and the number of the nearest.
void distancesOf(const Solid* solids, const uint16_t* list, int count, const Lane& x, const Lane& y, const Lane& z, Lane& d, int* nearest);

}
