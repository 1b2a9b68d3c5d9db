#pragma once

#include <functional>
#include <string>

/// Limits how often work runs that a stream of events asks for. The work is known by its key and runs on
/// the main thread; calls from other threads are handed there.
class QueueUtils {
public:
    using Work = std::function<void()>;

    /// At once, then at most once per interval, always ending with the latest request.
    static void throttle(const std::string& key, double seconds, Work work);
    /// Once, when no request came for a whole interval.
    static void debounce(const std::string& key, double seconds, Work work);
    static void cancelDebounce(const std::string& key);
};
