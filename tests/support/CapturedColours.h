#pragma once

#include "app/storage/Scan.h"
#include "platform/ar/simulated/SimulatedScene.h"
#include "platform/ar/WorldMap.h"

#include <functional>
#include <stdexcept>

/// The true colours, 0 to 255, at points of a scan that was captured in a simulated scene.
inline std::function<Eigen::Vector3f(const Eigen::Vector3f&)> capturedColours(const Scan& scan) {
    auto map = ar::readWorldMap(scan.url / "world_map.arkit");
    if (!map || !scan.scanInfo) throw std::runtime_error("The scan doesn't tell its place");
    auto scene = ar::SimulatedScene::named(map->place.substr(6));  // "scene:" stands before the name
    const Eigen::Matrix4f placeFromMesh = map->placeFromWorld * scan.scanInfo->transformToWorldMap.inverse();
    return [=](const Eigen::Vector3f& p) {
        return Eigen::Vector3f(255 * scene->colour((placeFromMesh * p.homogeneous()).head<3>()));
    };
}
