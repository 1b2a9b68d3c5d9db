#pragma once

#include "app/storage/Scan.h"

#include <functional>
#include <memory>

/// Finishes the recordings that killed programs have left, in the background, and says so.
void finishInterruptedRecordings();

/// Hands over the scan once its recording is finished: at once when it is whole.
void whenFinished(const std::shared_ptr<Scan>& scan, std::function<void(const std::shared_ptr<Scan>&)> then);
