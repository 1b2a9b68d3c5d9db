#pragma once

#include <Eigen/Core>
#include <algorithm>
#include <array>
#include <cstdint>
#include <vector>

namespace tex {

/// A face's colour in one photograph, 0 to 255, and its place there, 0 to 1 from the top left corner.
struct Glimpse {
    uint32_t face;
    Eigen::Array3f colour;
    Eigen::Array2f place;
};

/// Factors that make the photographs agree where they show the same faces: exposure and white balance change between
/// frames. Their mean is 1. `glimpses` holds those of each photograph; its face numbers are below `faces`.
std::vector<Eigen::Array3f> evenExposures(const std::vector<std::vector<Glimpse>>& glimpses, size_t faces);

/// How one photograph is developed, so that the whole scan shows one light.
class Development {
public:
    static constexpr int columns = 12, rows = 9;
    /// What the colours in the middle of each field are multiplied by.
    std::array<Eigen::Array3f, columns * rows> factors;

    Development() { factors.fill(Eigen::Array3f(1, 1, 1)); }

    /// A colour of the photograph at `place`; it may leave the range of the photograph's own.
    Eigen::Array3f operator()(const Eigen::Array3f& colour, const Eigen::Array2f& place) const {
        const Eigen::Array3f factor = at(place);
        // A full channel hides how bright it was: there the photograph keeps its own tint.
        const float full = std::clamp((colour.maxCoeff() - 215) / 35, 0.f, 1.f);
        return colour * (factor + full * (factor.mean() - factor));
    }

private:
    Eigen::Array3f at(const Eigen::Array2f& place) const {
        const float x = std::clamp(place.x() * columns - 0.5f, 0.f, columns - 1.001f);
        const float y = std::clamp(place.y() * rows - 0.5f, 0.f, rows - 1.001f);
        const int i = int(x), j = int(y);
        const float u = x - float(i), v = y - float(j);
        const Eigen::Array3f* field = &factors[size_t(j * columns + i)];
        return (1 - v) * ((1 - u) * field[0] + u * field[1]) + v * ((1 - u) * field[columns] + u * field[columns + 1]);
    }
};

/// One for each photograph, from the same faces as `evenExposures`.
std::vector<Development> developments(const std::vector<std::vector<Glimpse>>& glimpses, size_t faces);

/// How far a photograph is to be preferred where it shows that colour: 1, and less where it is nearly or quite full.
inline float unclipped(const Eigen::Array3f& colour) { return std::clamp((250 - colour.maxCoeff()) / 25, 0.1f, 1.f); }

}
