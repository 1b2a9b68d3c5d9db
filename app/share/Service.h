#pragma once

#include "app/storage/AppSettings.h"
#include "platform/net/Http.h"

#include <nlohmann/json_fwd.hpp>

/// The value of a setting that names an address or an account, without a slash at its end.
/// An empty one is a failure that names the setting.
Result<std::string> needed(const UserDefaultsBacked<std::string>& setting);

/// A service that the user logs in to in the browser. None of its functions may block a window's main thread.
struct LoginService {
    const char* title;
    /// Whether an upload can start without a login. Renews the access where the service allows it; a failure is one
    /// that may pass, such as a broken connection, and no reason to log in anew.
    Result<bool> (*hasAccess)();
    Result<std::string> (*loginPage)(const std::string& state);
    /// Takes what the browser brought back, and fetches the tokens. False when they last only until the program ends.
    Result<bool> (*logIn)(const std::string& callback);
};

/// What a service says of its troubles, as one short line for people; empty when it says nothing.
std::string saidBy(const nlohmann::json& answer);

/// Sends a request and reads the answer as JSON. Any status of 400 and above is a failure. The log gets the status
/// and the reason, never what was sent or answered; the failure also tells what the service says.
Result<nlohmann::json> ask(const net::Request& request, const Job& job, int* status = nullptr);

/// What a service answers, as a text; empty when the member isn't there or is none. `path` is like "/result/uid".
std::string textAt(const nlohmann::json& document, const char* path);

/// Times as the secret store keeps them: seconds since 1970. One that is missing was long ago.
std::string secondsNow();
double secondsSince(const std::optional<std::string>& time);
