#pragma once

#include <string>
#include <string_view>

/// Appends `value` as printf's "%.<decimals>f" would in the C locale. Not finite: "nan", "inf", "-inf".
void appendFixed(std::string& text, double value, int decimals);

/// Appends `value` as printf's "%.<digits>g" would in the C locale: with that many significant digits.
void appendGeneral(std::string& text, double value, int digits = 6);

/// Appends the shortest text that reads back as the same value.
void appendNumber(std::string& text, double value);
void appendNumber(std::string& text, float value);
void appendNumber(std::string& text, long long value);

/// The whole of `text` as a number; false and `value` untouched when it is none.
bool parseNumber(std::string_view text, double& value);
bool parseNumber(std::string_view text, long long& value);
