#pragma once

#include "core/base/Job.h"
#include "core/base/Result.h"

#include <filesystem>
#include <string>
#include <string_view>

/// Writes a textured OBJ model of one shape as a USD text layer. `header` ends where the mesh's extent follows;
/// in `footer` the first "__texture__" becomes `texture`.
Result<void> convertObjToUSDA(const std::filesystem::path& obj, const std::filesystem::path& usda, const std::string& texture,
                              std::string_view header, std::string footer);

/// OBJ models as USDZ packages. Two exports of one model don't meet, and a failure costs no earlier package.
struct ModelUtils {
    /// Nothing but the package remains.
    static Result<void> exportTexturedUSDZ(const std::filesystem::path& obj, const std::filesystem::path& texture,
                                           const std::filesystem::path& usdz, const Job& job = {});
    /// Leaves its layer, named like the model, beside the package.
    static Result<void> exportUntexturedUSDZ(const std::filesystem::path& obj, const std::filesystem::path& usdz, const Job& job = {});

    /// The layers alone. A textured one names the picture that must lie beside it.
    static Result<void> exportTexturedUSDC(const std::filesystem::path& obj, const std::string& texture, const std::filesystem::path& usdc, const Job& job = {});
    static Result<void> exportUntexturedUSDC(const std::filesystem::path& obj, const std::filesystem::path& usdc, const Job& job = {});
};
