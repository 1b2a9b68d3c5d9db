#include "app/storage/RecordMerge.h"

#include <nlohmann/json.hpp>

#include <algorithm>
#include <utility>

using nlohmann::json;

namespace {
bool contains(const json& list, const json& entry) { return std::find(list.begin(), list.end(), entry) != list.end(); }

json mergedList(const json& before, const json& now, const json& onDisk) {
    json merged = json::array();
    for (const json& entry : onDisk) if (contains(now, entry) || !contains(before, entry)) merged.push_back(entry);
    for (const json& entry : now) if (!contains(before, entry) && !contains(merged, entry)) merged.push_back(entry);
    return merged;
}
}

json mergedRecord(const json& before, const json& now, json onDisk) {
    for (const auto& [key, value] : now.items()) {
        const auto old = before.find(key);
        const auto there = std::as_const(onDisk).find(key);
        if (old != before.end() && *old == value) continue;
        const bool lists = value.is_array() && old != before.end() && old->is_array() && there != onDisk.cend() && there->is_array();
        onDisk[key] = lists ? mergedList(*old, value, *there) : value;
    }
    for (const auto& [key, value] : before.items())
        if (!now.contains(key)) onDisk.erase(key);
    return onDisk;
}
