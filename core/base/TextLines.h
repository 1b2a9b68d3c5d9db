#pragma once

#include "core/base/OutputFile.h"

#include <cstddef>
#include <functional>
#include <string>

/// Writes `count` lines of text to `file`, in order, formatted on all cores.
/// `append(text, begin, end)` appends the lines [begin, end) to `text`.
/// False after a failure, which `file` tells.
bool writeLines(OutputFile& file, size_t count,
                const std::function<void(std::string& text, size_t begin, size_t end)>& append);
