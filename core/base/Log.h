#pragma once

#include <functional>
#include <string>
#include <string_view>

/// Diagnostics: one line, without its line end, usually begun by a bracketed tag: "[mvicp] 12 pairs".
void logLine(std::string_view line);

/// The same by a printf format.
[[gnu::format(printf, 1, 2)]] void logFormat(const char* format, ...);

using LogSink = std::function<void(std::string_view line)>;

/// Sends log lines elsewhere than to the standard output and returns the earlier sink.
/// An empty sink restores the standard output.
LogSink setLogSink(LogSink sink);
