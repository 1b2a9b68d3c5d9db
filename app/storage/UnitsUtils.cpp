#include "app/storage/UnitsUtils.h"

#include "app/storage/AppSettings.h"

#include <cmath>
#include <cstdio>

namespace {
std::string text(const char* format, float value) {
    char buffer[80];
    std::snprintf(buffer, sizeof buffer, format, double(value));
    return buffer;
}

/// The formats for no, one and two decimals; any other setting counts as none.
std::string byDecimals(const char* none, const char* one, const char* two, float value) {
    int64_t decimals = AppSettings::measurementDisplayDecimal.get();
    return text(decimals == 1 ? one : decimals == 2 ? two : none, value);
}
}

std::string UnitsUtils::formatLength(float metres) {
    bool metric = AppSettings::isMetric.get();
    if (metres * 100 < 100)
        return metric ? text("%.0f cm", metres * 100) : text("%.0f in", std::round(metres * 39.3701f));
    if (metric) return byDecimals("%.1f m", "%.1f m", "%.2f m", metres);
    return byDecimals("%.0f ft", "%.1f ft", "%.2f ft", metres * 39.3701f / 12);
}

std::string UnitsUtils::formatVolume(float cubicMetres) {
    if (AppSettings::isMetric.get()) return byDecimals("%.1f m³", "%.1f m³", "%.2f m³", cubicMetres);
    return byDecimals("%.0f ft³", "%.1f ft³", "%.2f ft³", cubicMetres * 35.3147f);
}

std::string UnitsUtils::formatCount(int64_t count) {
    if (count < 1000) return std::to_string(count);
    if (count <= 999'999) return text(count <= 9999 ? "%.1fk" : "%.0fk", float(count) / 1000);
    return text("%.1fm", float(count) / 1'000'000);
}

std::string UnitsUtils::formatDuration(double seconds) {
    if (!(std::abs(seconds) < 1e15)) return "unknown";
    if (seconds <= 60) return std::to_string(std::llround(seconds)) + " seconds";
    long long minutes = std::llround(seconds / 60);
    return std::to_string(minutes) + (minutes == 1 ? " minute" : " minutes");
}
