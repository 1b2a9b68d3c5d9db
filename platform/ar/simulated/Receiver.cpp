/*
 * Simulates where a satellite receiver would place a point of a scene. `truth` turns the scene's
 * axes to east and north and goes by way of earth-centred coordinates to latitude and longitude;
 * `fix` adds an error to that. The error depends only on the seed and the time, so the same call
 * gives the same answer.
 */
#include "platform/ar/simulated/Receiver.h"

#include "core/geometry/GpsAlignment.h"

#include <algorithm>
#include <cmath>
#include <complex>
#include <random>

namespace ar {
namespace {
constexpr double pi = M_PI;
constexpr GeodeticPosition middle{47.3769, 8.5417, 408};   // of every scene's floor
}

Location Receiver::truth(const Eigen::Vector3f& position) const {
    static const LocalAxes axes(middle.latitude, middle.longitude);
    static const Eigen::Vector3d origin = geodetic_to_ecef(middle.latitude, middle.longitude, middle.height);
    // East is the real part and north the imaginary one. With `north` at 90, a point 1 m towards
    // -z lies 1 m to the west.
    const std::complex<double> eastNorth = std::polar(1.0, double(north) * pi / 180) * std::complex<double>(position.x(), -position.z());
    GeodeticPosition place;
    ecef_to_geodetic(origin + axes.east * eastNorth.real() + axes.north * eastNorth.imag() + axes.up * double(position.y()), place);
    return {.latitude = place.latitude, .longitude = place.longitude, .altitude = place.height};
}

Location Receiver::fix(const Eigen::Vector3f& position, double seconds) const {
    // Satellites wander and their signals come by way of walls: two slow turns, whose parts and the noise's sum to one.
    std::mt19937 seeded(seed);
    std::uniform_real_distribution<double> phase(0, 2 * pi);
    const double first = phase(seeded), second = phase(seeded), third = phase(seeded), sense = seeded() % 2 ? 1 : -1;
    // Seeded anew for each thirtieth of a second, so the noise doesn't depend on earlier calls.
    std::mt19937 noise(seed * 0x9e3779b9u + uint32_t(std::llround(seconds * 30)));
    const std::complex<double> error = std::polar(0.55, first + sense * 2 * pi * seconds / 420) + std::polar(0.3, second - sense * 2 * pi * seconds / 95) +
                                       std::polar(0.15 * std::uniform_real_distribution<double>(0, 1)(noise), phase(noise));

    const bool searching = seconds < 2;
    const double accuracy = searching ? 165 : 4.7, vertical = searching ? 60 : 3;
    Location found = truth(position);
    const LocalAxes axes(found.latitude, found.longitude);
    // The horizontal error is at most 1 before scaling, so it stays within 4.7 m once the search
    // is over; the sine does the same for the height.
    const Eigen::Vector3d off = accuracy * (axes.east * error.real() + axes.north * error.imag()) + axes.up * vertical * std::sin(third + seconds / 80);
    GeodeticPosition place;
    ecef_to_geodetic(geodetic_to_ecef(found.latitude, found.longitude, found.altitude) + off, place);
    return {.latitude = place.latitude, .longitude = place.longitude, .altitude = place.height, .horizontalAccuracy = accuracy,
            .verticalAccuracy = vertical, .time = 1.7e9 + seconds, .age = 0.1};
}

}
