#pragma once

#include <cstdint>
#include <filesystem>
#include <map>
#include <mutex>
#include <optional>
#include <string>
#include <variant>

/// Values by key that outlast the program. Usable from any thread; several running programs
/// share one file and keep each other's changes. A file that can't be read is never written over: changes then
/// last as long as the program.
class Preferences {
public:
    using Value = std::variant<bool, int64_t, double, std::string>;

    /// Nothing is written until the first `set`.
    explicit Preferences(std::filesystem::path file);
    /// The user's own. Lives until the end of the process.
    static Preferences& standard();

    std::optional<Value> value(const std::string& key) const;
    void set(const std::string& key, Value value);
    void remove(const std::string& key);

    /// Counts in this run only, until the key is set.
    void overrideForThisRun(const std::string& key, Value value);

private:
    using Values = std::map<std::string, Value>;

    /// What the file holds; nothing when it can't be read just now.
    std::optional<Values> read() const;
    void change(const std::string& key, std::optional<Value> value);

    const std::filesystem::path file_;
    mutable std::mutex mutex_;
    Values values_, overrides_;
};
