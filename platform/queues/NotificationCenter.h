#pragma once

#include <any>
#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

/// Hears a notice until it is destroyed; afterwards its handler never runs again.
class [[nodiscard]] Subscription {
public:
    Subscription() = default;
    ~Subscription() { end(); }
    Subscription(Subscription&& other) noexcept = default;
    Subscription& operator=(Subscription&& other) noexcept;
    void end();

private:
    friend class NotificationCenter;
    struct Listener;
    std::shared_ptr<Listener> listener_;
};

/// Notices by name, between parts that don't know each other.
class NotificationCenter {
public:
    using Handler = std::function<void(const std::any& payload)>;

    static NotificationCenter& shared();

    Subscription subscribe(const std::string& name, Handler handler);
    /// Runs all handlers, in the order of their subscription, on the calling thread before it returns.
    void post(const std::string& name, const std::any& payload = {});

private:
    std::mutex mutex_;
    std::map<std::string, std::vector<std::weak_ptr<Subscription::Listener>>> listeners_;
};
