#pragma once

#include <Eigen/Core>
#include <cstdint>
#include <vector>

namespace tex {

/// A face's colour in one photograph, 0 to 255, for comparing exposures.
struct Glimpse {
    uint32_t face;
    Eigen::Array3f colour;
};

/// Factors that make the photographs agree where they show the same faces: exposure changes between frames.
/// `glimpses` holds those of each photograph; its face numbers are below `faces`.
std::vector<Eigen::Array3f> evenExposures(const std::vector<std::vector<Glimpse>>& glimpses, size_t faces);

}
