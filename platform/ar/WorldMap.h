#pragma once

#include "core/base/Result.h"

#include <Eigen/Core>
#include <filesystem>
#include <string>

namespace ar {

/// What a session remembers of its surroundings, so that a later one can take up its coordinates.
struct WorldMap {
    std::string place;                                             ///< the scene or recording that it is a map of
    Eigen::Matrix4f placeFromWorld = Eigen::Matrix4f::Identity();  ///< the session's world in the place's own coordinates
};

Result<void> writeWorldMap(const std::filesystem::path& path, const WorldMap& map);
/// Refuses everything that `writeWorldMap` didn't write.
Result<WorldMap> readWorldMap(const std::filesystem::path& path);

}
