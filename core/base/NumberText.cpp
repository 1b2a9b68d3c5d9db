#include "core/base/NumberText.h"

#include <charconv>

namespace {
template <class... Format>
void append(std::string& text, Format... format) {
    char digits[400];  // the largest double has 309 digits before the point
    auto [end, error] = std::to_chars(digits, digits + sizeof digits, format...);
    if (error == std::errc()) text.append(digits, end);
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
    append(text, value, std::chars_format::fixed, decimals);
}
void appendNumber(std::string& text, double value) { append(text, value); }
void appendNumber(std::string& text, float value) { append(text, value); }
void appendNumber(std::string& text, long long value) { append(text, value); }

bool parseNumber(std::string_view text, double& value) { return parse(text, value); }
bool parseNumber(std::string_view text, long long& value) { return parse(text, value); }
