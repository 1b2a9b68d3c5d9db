/*
 * Judges, cuts and takes apart addresses, using libcurl's own parser for the scheme and host. An
 * address that can't be parsed yields empty parts, so both checks answer no to it without a
 * special case. Queries are split by hand instead, and names and values are decoded after the
 * splitting, so an escaped "&" or "=" doesn't cut an item in two. The functions keep no state
 * between calls.
 */
#include "platform/net/Address.h"

#include <arpa/inet.h>
#include <curl/curl.h>

#include <algorithm>
#include <memory>

namespace net {
namespace {
/// One part of an address as the HTTP client itself will read it.
std::string part(const std::string& address, CURLUPart which) {
    const std::unique_ptr<CURLU, decltype(&curl_url_cleanup)> url(curl_url(), curl_url_cleanup);
    char* text = nullptr;
    // Without flags libcurl guesses no scheme, so "example.org/x" fails here and gives an empty
    // part.
    if (curl_url_set(url.get(), CURLUPART_URL, address.c_str(), 0) != CURLUE_OK) return {};
    if (curl_url_get(url.get(), which, &text, 0) != CURLUE_OK) return {};
    // The text belongs to libcurl, so it is copied before it is freed.
    std::string found = text;
    curl_free(text);
    return found;
}

bool isThisMachine(const std::string& host) {
    in_addr number{};
    return host == "localhost" || host == "[::1]" || (inet_pton(AF_INET, host.c_str(), &number) == 1 && ntohl(number.s_addr) >> 24 == 127);
}

int digit(char c) { return c >= '0' && c <= '9' ? c - '0' : c >= 'a' && c <= 'f' ? c - 'a' + 10 : c >= 'A' && c <= 'F' ? c - 'A' + 10 : -1; }

std::string decoded(std::string_view text) {
    std::string plain;
    for (size_t i = 0; i < text.size(); ++i) {
        // An escape needs two hex digits behind the "%": "%2F" becomes "/", while a cut off "%2"
        // or "%zz" stays as it is.
        const bool escaped = text[i] == '%' && i + 2 < text.size() && digit(text[i + 1]) >= 0 && digit(text[i + 2]) >= 0;
        plain += escaped ? char(digit(text[i + 1]) * 16 + digit(text[i + 2])) : text[i];
        if (escaped) i += 2;
    }
    return plain;
}
}

bool isWebAddress(const std::string& address) {
    // The byte is unsigned, or those of 128 and above would be negative and count as control
    // characters.
    if (std::any_of(address.begin(), address.end(), [](unsigned char c) { return c <= ' ' || c == 127; })) return false;
    const std::string scheme = part(address, CURLUPART_SCHEME);
    return (scheme == "https" || scheme == "http") && !part(address, CURLUPART_HOST).empty();
}

bool isSafeAddress(const std::string& address) {
    const std::string scheme = part(address, CURLUPART_SCHEME);
    return scheme == "https" || (scheme == "http" && isThisMachine(part(address, CURLUPART_HOST)));
}

std::string withoutQuery(const std::string& address) { return address.substr(0, address.find_first_of("?#")); }

std::string encoded(std::string_view text) {
    constexpr char digits[] = "0123456789ABCDEF";
    std::string result;
    for (unsigned char c : text) {
        // Setting bit 32 turns a capital into its small letter, "A" (65) into "a" (97), so one
        // range covers both.
        if ((c | 32) >= 'a' && (c | 32) <= 'z' && c < 128) result += char(c);
        else if ((c >= '0' && c <= '9') || (c && std::string_view("-._~").find(char(c)) != std::string_view::npos)) result += char(c);
        else result += {'%', digits[c >> 4], digits[c & 15]};
    }
    return result;
}

std::optional<std::string> queryItem(const std::string& address, std::string_view name) {
    size_t at = address.find('?');
    const size_t end = std::min(address.find('#'), address.size());
    // `at` is the separator in front of the current item. In "p?a=1&b=2" it is first 1 and `next`
    // is 5, which gives "a=1"; then 5 and 9, which gives "b=2". Without a "?", or with one behind
    // the "#", the loop doesn't start.
    while (at < end) {
        const size_t next = std::min(address.find('&', at + 1), end);
        const std::string_view item = std::string_view(address).substr(at + 1, next - at - 1);
        const size_t equals = std::min(item.find('='), item.size());
        // An item without "=" has an empty value, which differs from no item at all.
        if (decoded(item.substr(0, equals)) == name) return decoded(item.substr(std::min(equals + 1, item.size())));
        at = next;
    }
    return {};
}
}
