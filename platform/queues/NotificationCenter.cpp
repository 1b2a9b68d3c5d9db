#include "platform/queues/NotificationCenter.h"

struct Subscription::Listener {
    std::recursive_mutex running;  ///< a handler may end its own subscription
    NotificationCenter::Handler handler;
    bool ended = false;
};

Subscription& Subscription::operator=(Subscription&& other) noexcept {
    if (this != &other) end(), listener_ = std::move(other.listener_);
    return *this;
}

void Subscription::end() {
    if (!listener_) return;
    {
        std::lock_guard wait(listener_->running);
        listener_->ended = true;
    }
    listener_.reset();
}

NotificationCenter& NotificationCenter::shared() {
    static auto* center = new NotificationCenter;
    return *center;
}

Subscription NotificationCenter::subscribe(const std::string& name, Handler handler) {
    Subscription subscription;
    subscription.listener_ = std::make_shared<Subscription::Listener>();
    subscription.listener_->handler = std::move(handler);
    std::lock_guard lock(mutex_);
    listeners_[name].push_back(subscription.listener_);
    return subscription;
}

void NotificationCenter::post(const std::string& name, const std::any& payload) {
    std::vector<std::shared_ptr<Subscription::Listener>> present;
    {
        std::lock_guard lock(mutex_);
        auto found = listeners_.find(name);
        if (found == listeners_.end()) return;
        std::erase_if(found->second, [](const auto& listener) { return listener.expired(); });
        for (const auto& listener : found->second)
            if (auto held = listener.lock()) present.push_back(std::move(held));
    }
    for (const auto& listener : present) {
        std::lock_guard running(listener->running);
        if (!listener->ended) listener->handler(payload);
    }
}
