#pragma once

#include <cstdint>
#include <string>

/// Quantities as short texts, in the units and decimals of the settings.
class UnitsUtils {
public:
    static std::string formatLength(float metres);        ///< "50 cm", "2.3 m", "20 in", "3 ft"
    static std::string formatVolume(float cubicMetres);   ///< "1.3 m3"
    static std::string formatCount(int64_t count);        ///< "999", "1.5k", "12k", "2.5m"
    static std::string formatDuration(double seconds);    ///< "45 seconds", "2 minutes"
};
