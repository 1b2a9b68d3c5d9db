#pragma once

#include "app/shell/Form.h"

#include <filesystem>
#include <functional>

/// "Replay a Scan": the scans with depth, of which one can take the sensor's place.
class CaptureReplays : public FormScreen {
public:
    explicit CaptureReplays(std::function<void(const std::filesystem::path&)> chosen);
};
