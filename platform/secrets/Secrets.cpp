/*
 * Looks secrets up in the desktop's store through libsecret, with a map in memory behind it for
 * what the store refused. A write goes to the store first and leaves a copy in the map only if
 * that failed; a read asks the map before the store. One mutex covers the map and the blocking
 * store calls, so a second caller waits while the first one's call is still open.
 */
#include "platform/secrets/Secrets.h"

#include "core/base/Log.h"

#include <libsecret/secret.h>

#include <map>
#include <memory>
#include <mutex>

namespace secrets {
namespace {
const SecretSchema schema{"org.orvalis.Secret", SECRET_SCHEMA_NONE, {{"key", SECRET_SCHEMA_ATTRIBUTE_STRING}, {nullptr, SecretSchemaAttributeType(0)}},
                          0, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr};

std::mutex mutex;
std::map<std::string, std::string> kept;  ///< what the store doesn't take

/// Whether the store did as it was told.
bool worked(GError* error) {
    // Takes ownership of the error, so callers pass it on once and don't free it.
    const std::unique_ptr<GError, decltype(&g_error_free)> given(error, g_error_free);
    if (error) logFormat("[secrets] %s", error->message);
    return !error;
}
}

std::optional<std::string> read(const std::string& key) {
    const std::lock_guard lock(mutex);
    // An entry here means that the last write failed, so the store may still hold an older value.
    if (auto found = kept.find(key); found != kept.end()) return found->second;
    GError* error = nullptr;
    const std::unique_ptr<char, decltype(&secret_password_free)> found(
        secret_password_lookup_sync(&schema, nullptr, &error, "key", key.c_str(), nullptr), secret_password_free);
    // A key that isn't found gives null without an error: nothing is logged then.
    return worked(error) && found ? std::optional<std::string>(found.get()) : std::nullopt;
}

bool write(const std::string& key, const std::string& secret) {
    const std::lock_guard lock(mutex);
    GError* error = nullptr;
    secret_password_store_sync(&schema, SECRET_COLLECTION_DEFAULT, ("Orvalis " + key).c_str(), secret.c_str(), nullptr, &error, "key", key.c_str(), nullptr);
    const bool stored = worked(error);
    // A leftover copy would hide the new value from `read`.
    if (stored) kept.erase(key);
    else kept[key] = secret;
    return stored;
}

void remove(const std::string& key) {
    const std::lock_guard lock(mutex);
    kept.erase(key);
    GError* error = nullptr;
    secret_password_clear_sync(&schema, nullptr, &error, "key", key.c_str(), nullptr);
    worked(error);
}
}
