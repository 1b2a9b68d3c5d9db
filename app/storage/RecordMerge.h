#pragma once

#include <nlohmann/json_fwd.hpp>

/// The record that a holder saves: what it changed since `before` goes over what is on disk by now, which another
/// window or program may have written. Of lists, the entries that were added and taken away count.
nlohmann::json mergedRecord(const nlohmann::json& before, const nlohmann::json& now, nlohmann::json onDisk);
