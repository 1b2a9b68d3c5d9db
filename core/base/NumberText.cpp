#include "core/base/NumberText.h"

#include <charconv>
#include <cmath>
#include <cstdint>

namespace {
template <class... Format>
void append(std::string& text, Format... format) {
    char digits[400];  // the largest double has 309 digits before the point
    auto [end, error] = std::to_chars(digits, digits + sizeof digits, format...);
    if (error == std::errc()) text.append(digits, end);
}

/// Writes digits up to `end` and returns where they begin. `trim` leaves out zeros that end the decimals.
template <class Unsigned>
char* writeDigits(char* end, Unsigned digits, int decimals, bool trim) {
    if (trim)
        for (; decimals && digits % 10 == 0; --decimals) digits /= 10;
    char* begin = end;
    for (; decimals; --decimals, digits /= 10) {
        *--begin = char('0' + digits % 10);
        if (decimals == 1) *--begin = '.';
    }
    do *--begin = char('0' + digits % 10);
    while (digits /= 10);
    return begin;
}

/// Values that a float holds, most of what we write, ten times faster than the general way:
/// their 24 bits times a power of ten are exact in a double, and so is the rounding.
bool appendFloat(std::string& text, double value, int decimals, bool trim) {
    constexpr double powers[] = {1e0, 1e1, 1e2, 1e3, 1e4, 1e5, 1e6, 1e7, 1e8, 1e9, 1e10, 1e11, 1e12};
    if (decimals < 0 || decimals > 12 || !(std::fabs(value) * powers[decimals] < 1e18) || double(float(value)) != value) return false;
    const auto digits = uint64_t(std::llrint(std::fabs(value) * powers[decimals]));

    char buffer[24];
    char* end = buffer + sizeof buffer;
    char* begin = digits <= UINT32_MAX ? writeDigits(end, uint32_t(digits), decimals, trim)
                                       : writeDigits(end, digits, decimals, trim);
    if (std::signbit(value)) *--begin = '-';
    text.append(begin, size_t(end - begin));
    return true;
}

template <class T>
bool parse(std::string_view text, T& value) {
    T parsed{};
    auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), parsed);
    if (error != std::errc() || end != text.data() + text.size() || text.empty()) return false;
    value = parsed;
    return true;
}
}

void appendFixed(std::string& text, double value, int decimals) {
    if (!appendFloat(text, value, decimals, false)) append(text, value, std::chars_format::fixed, decimals);
}

void appendGeneral(std::string& text, double value, int digits) {
    if (!std::isfinite(value)) return append(text, value);
    double size = std::fabs(value), largest = 9;
    int decimals = digits - 1;
    if (size >= 10) for (double limit = 10; size >= limit; limit *= 10) --decimals;
    else for (double limit = 1; size < limit && decimals < digits + 3; limit /= 10) ++decimals;
    for (int i = 1; i < digits; ++i) largest = largest * 10 + 9;
    bool plain = size == 0 || (size >= 0.0001 && size < largest);  // beyond, "%g" switches to exponents
    if (!plain || !appendFloat(text, value, decimals, true)) append(text, value, std::chars_format::general, digits);
}
void appendNumber(std::string& text, double value) { append(text, value); }
void appendNumber(std::string& text, float value) { append(text, value); }
void appendNumber(std::string& text, long long value) { append(text, value); }

bool parseNumber(std::string_view text, double& value) { return parse(text, value); }
bool parseNumber(std::string_view text, long long& value) { return parse(text, value); }
