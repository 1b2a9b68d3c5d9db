#include "core/base/Log.h"

#include <cstdarg>
#include <cstdio>
#include <mutex>

namespace {
std::mutex mutex;

LogSink& currentSink() {
    static auto* sink = new LogSink;   // never deleted: threads may log to the very end
    return *sink;
}
}

void logLine(std::string_view line) {
    std::lock_guard lock(mutex);
    if (currentSink()) {
        currentSink()(line);
    } else {
        std::fwrite(line.data(), 1, line.size(), stdout);
        std::fputc('\n', stdout);
    }
}

void logFormat(const char* format, ...) {
    va_list arguments;
    va_start(arguments, format);
    char* text = nullptr;
    int length = vasprintf(&text, format, arguments);
    va_end(arguments);
    if (length < 0) return;
    logLine({text, size_t(length)});
    std::free(text);
}

LogSink setLogSink(LogSink sink) {
    std::lock_guard lock(mutex);
    std::swap(currentSink(), sink);
    return sink;
}
