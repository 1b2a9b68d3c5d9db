#include "platform/queues/QueueUtils.h"

#include "platform/queues/MainQueue.h"

#include <map>

// Both tables are touched by the main thread only.
namespace {
struct Throttled {
    double lastRun;
    Timer pending;
};
std::map<std::string, Throttled> throttleEntries;
std::map<std::string, Timer> debounceEntries;

bool handOver(std::function<void()> call) {
    if (MainQueue::isMainThread()) return false;
    MainQueue::shared().post(std::move(call));
    return true;
}
}

void QueueUtils::throttle(const std::string& key, double seconds, Work work) {
    if (handOver([=] { throttle(key, seconds, work); })) return;
    double now = monotonicTime();
    auto entry = throttleEntries.find(key);
    if (entry != throttleEntries.end()) {
        entry->second.pending.cancel();
        double elapsed = now - entry->second.lastRun;
        if (seconds - 0.0001 > elapsed) {
            entry->second.pending = MainQueue::shared().after(seconds - elapsed, [key, work] {
                throttleEntries[key] = {monotonicTime(), {}};
                work();
            });
            return;
        }
    }
    throttleEntries[key] = {now, {}};  // before the work, which may ask again
    work();
}

void QueueUtils::debounce(const std::string& key, double seconds, Work work) {
    if (handOver([=] { debounce(key, seconds, work); })) return;
    Timer& timer = debounceEntries[key];
    timer.cancel();
    timer = MainQueue::shared().after(seconds, [key, work] {
        debounceEntries.erase(key);
        work();
    });
}

void QueueUtils::cancelDebounce(const std::string& key) {
    if (handOver([=] { cancelDebounce(key); })) return;
    auto entry = debounceEntries.find(key);
    if (entry == debounceEntries.end()) return;
    entry->second.cancel();
    debounceEntries.erase(entry);
}
