#pragma once

#include "core/base/Pixels.h"
#include "core/ml/Network.h"

#include <optional>

namespace ml {

/// Marks the object that a picture is about. Loads its network when first used; not for two threads at once.
class SaliencyModel {
public:
    static constexpr int size = 320;

    explicit SaliencyModel(std::filesystem::path file = modelFile("unetp_raw")) : file_(std::move(file)) {}

    /// For a picture in red, green and blue, squeezed to `size` × `size` if it is another: a map of that size, where 0.5 and
    /// more belongs to the object.
    Result<PixelsF> predict(const Pixels8& rgb);

private:
    std::filesystem::path file_;
    std::optional<Result<Network>> network_;
};

}  // namespace ml
