#include "platform/preferences/Preferences.h"

#include "core/base/FolderLock.h"
#include "core/base/Json.h"
#include "core/base/Log.h"
#include "core/base/OutputFile.h"
#include "platform/preferences/Folders.h"

#include <cmath>

namespace fs = std::filesystem;
using nlohmann::json;

Preferences::Preferences(fs::path file) : file_(std::move(file)), values_(read().value_or(Values())) {}

Preferences& Preferences::standard() {
    static auto* preferences = new Preferences(settingsFolder() / "settings.json");
    return *preferences;
}

std::optional<Preferences::Values> Preferences::read() const {
    Values values;
    std::error_code error;
    if (!fs::exists(file_, error) && !error) return values;
    auto text = readFile(file_);
    if (!text) {
        logLine("Settings: " + text.reason());
        return {};
    }
    auto document = parseJson(*text);
    if (!document || !document->is_object()) {
        // Kept for its owner to look at; the next change begins a new file.
        fs::path aside = file_.string() + ".damaged";
        for (int i = 2; fs::exists(fs::symlink_status(aside, error)); ++i) aside = file_.string() + ".damaged" + std::to_string(i);
        fs::rename(file_, aside, error);
        if (error) return {};
        logLine("Settings are damaged and set aside: " + aside.string());
        return values;
    }
    for (auto& [key, value] : document->items()) {
        if (value.is_boolean()) values[key] = value.get<bool>();
        else if (value.is_number_integer()) values[key] = value.get<int64_t>();
        else if (value.is_number()) values[key] = value.get<double>();
        else if (value.is_string()) values[key] = value.get<std::string>();
    }
    return values;
}

void Preferences::change(const std::string& key, std::optional<Value> value) {
    std::lock_guard guard(mutex_);
    overrides_.erase(key);
    std::error_code error;
    fs::create_directories(file_.parent_path(), error);
    FolderLock lock(file_.parent_path());
    const auto onDisk = read();
    if (onDisk) values_ = *onDisk;  // with what other running programs changed
    if (value) values_[key] = *value;
    else values_.erase(key);
    if (!onDisk || values_ == *onDisk) return;
    json document = json::object();
    for (auto& [name, held] : values_) std::visit([&](const auto& plain) { document[name] = plain; }, held);
    auto written = writeFile(file_, document.dump(2, ' ', false, json::error_handler_t::replace));
    if (!written) logLine(written.reason());
}

void Preferences::set(const std::string& key, Value value) {
    if (auto* number = std::get_if<double>(&value); number && !std::isfinite(*number)) return;
    change(key, std::move(value));
}

void Preferences::remove(const std::string& key) { change(key, {}); }

std::optional<Preferences::Value> Preferences::value(const std::string& key) const {
    std::lock_guard guard(mutex_);
    for (const Values* values : {&overrides_, &values_})
        if (auto found = values->find(key); found != values->end()) return found->second;
    return {};
}

void Preferences::overrideForThisRun(const std::string& key, Value value) {
    std::lock_guard guard(mutex_);
    overrides_[key] = std::move(value);
}
