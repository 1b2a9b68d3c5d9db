#pragma once

#include "core/base/Job.h"
#include "core/base/Pixels.h"
#include "core/base/Result.h"

#include <filesystem>
#include <optional>
#include <string>
#include <vector>

/// The text of the code, bars or squares, that a grey picture shows; of several the one nearest to its middle.
/// One picture may be misread, so a code counts when two agree.
std::optional<std::string> readBarcode(const Pixels8& grey);

/// The same for a picture that is alone: it is looked at again in other sizes and turned, until two looks agree.
std::optional<std::string> readBarcodeWell(const Pixels8& grey);

/// Looks at the pictures of a moving camera, 30 a second, one after the other.
class BarcodeWatch {
public:
    /// The code, once two looks that show one agree.
    std::optional<std::string> look(const Pixels8& grey);

private:
    std::optional<std::string> last_;
    size_t looks_ = 0;
};

/// The code that most of the photographs show. Damaged ones are left out; without a code, or when none can be read, it fails.
Result<std::string> findBarcode(const std::vector<std::filesystem::path>& photographs, const Job& job = {});

/// Text of a code as it may be kept: valid, in one line, without characters that steer what shows it.
std::string plainCode(const std::string& text);
