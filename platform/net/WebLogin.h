#pragma once

#include "core/base/Result.h"

#include <functional>
#include <memory>
#include <string>
#include <thread>

namespace net {

/// A login that happens in the user's browser. At its end the browser opens an "orvalisapp:" address, and so
/// starts a second process of this program, which hands that address over. One login takes one answer: the first whose
/// "state" is its own. Deleting it ends the waiting.
class WebLogin {
public:
    /// Opens the page that `address` makes from the login's random state, which needs no escaping.
    /// `done` runs on the main queue. It gets the "orvalisapp:" address, or why there is none so far: no browser,
    /// or an answer with another state. After such a failure the login still waits.
    static Result<std::unique_ptr<WebLogin>> start(const std::function<std::string(const std::string& state)>& address,
                                                   std::function<void(const Result<std::string>& callback)> done);
    ~WebLogin();

    /// Where the user logs in, for one whose browser doesn't open.
    const std::string& page() const { return page_; }

private:
    WebLogin() = default;
    void listen();
    void tell(const Result<std::string>& callback) const;

    std::string state_, page_, path_;
    int socket_ = -1, stop_ = -1;
    std::function<void(const Result<std::string>&)> done_;
    std::shared_ptr<bool> alive_ = std::make_shared<bool>();
    std::thread thread_;
};

/// What that second process does. Fails when no running program waits for this answer.
Result<void> handOver(const std::string& callback);
}
