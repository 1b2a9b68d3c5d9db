#pragma once

#include <optional>
#include <string>
#include <string_view>

namespace net {

/// Whether this is a complete http or https address. Only such ones may be opened in a browser.
bool isWebAddress(const std::string& address);

/// Whether nobody on the way can read along: https, or http to this machine.
bool isSafeAddress(const std::string& address);

/// The address up to "?" or "#". What follows may be secret and stays out of logs and messages.
std::string withoutQuery(const std::string& address);

/// Text as a part of an address: "a b/c" becomes "a%20b%2Fc".
std::string encoded(std::string_view text);

/// The first item of that name in the address's query, decoded.
std::optional<std::string> queryItem(const std::string& address, std::string_view name);
}
