#pragma once

#include "core/base/Result.h"

#include <filesystem>
#include <memory>
#include <string>
#include <vector>

namespace ml {

/// Floats in an order of dimensions, the last one fastest: {1, 3, 320, 320}.
struct Tensor {
    std::vector<int> shape;
    std::vector<float> values;
};

/// A trained network from an ONNX file. Not for two threads at once: each worker loads its own.
class Network {
public:
    static Result<Network> load(const std::filesystem::path& file);
    Network(Network&&) noexcept;
    Network& operator=(Network&&) noexcept;
    ~Network();

    /// Takes and gives by feature names, as the file has them. The first prediction of a network takes
    /// longer than those that follow.
    Result<Tensor> predict(const std::string& input, const Tensor& values, const std::string& output);

private:
    struct Loaded;
    explicit Network(std::unique_ptr<Loaded> loaded);
    std::unique_ptr<Loaded> loaded_;
};

/// resources/models/NAME.onnx of this program.
std::filesystem::path modelFile(const std::string& name);

}  // namespace ml
