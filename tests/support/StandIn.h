#pragma once

#include "core/base/OutputFile.h"

#include <nlohmann/json.hpp>

#include <string>
#include <sys/types.h>
#include <vector>

/// The local server of tests/support/stand-in/, running as long as this object. See server.mjs for what it can do.
class StandIn {
public:
    StandIn();
    ~StandIn();

    std::string address;
    std::vector<std::string> settings;  ///< "KEY=VALUE", as for --set
    const std::filesystem::path& folder() const { return folder_.path(); }

    /// How it misbehaves from now on; an empty object ends that.
    void rules(const nlohmann::json& rules) const;
    /// What it was sent so far, in order. `bytes` reads a part's content or, for a request, its body.
    std::vector<nlohmann::json> requests() const;
    std::string bytes(const nlohmann::json& requestOrPart) const;

    /// Lets a script open the web pages of this process: it says yes to every login.
    static void playBrowser();

private:
    TemporaryFolder folder_;
    pid_t process_ = 0;
};
