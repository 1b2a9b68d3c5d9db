#include "core/ml/Network.h"

#include <algorithm>
#include <opencv2/dnn/dnn.hpp>

namespace fs = std::filesystem;

namespace ml {

struct Network::Loaded {
    std::string name;
    cv::dnn::Net net;
};

Network::Network(std::unique_ptr<Loaded> loaded) : loaded_(std::move(loaded)) {}
Network::Network(Network&&) noexcept = default;
Network& Network::operator=(Network&&) noexcept = default;
Network::~Network() = default;

Result<Network> Network::load(const fs::path& file) {
    const std::string name = file.filename().string();
    std::error_code error;
    if (!fs::is_regular_file(file, error)) return Failure{"The network \"" + name + "\" is missing"};
    try {
        auto loaded = std::make_unique<Loaded>(Loaded{name, cv::dnn::readNetFromONNX(file.string())});
        if (!loaded->net.empty()) return Network(std::move(loaded));
    } catch (const std::exception&) {   // a damaged file
    }
    return Failure{"The network \"" + name + "\" can't be read"};
}

Result<Tensor> Network::predict(const std::string& input, const Tensor& values, const std::string& output) {
    size_t count = 1;
    for (int size : values.shape) count *= size_t(std::max(size, 0));
    if (values.shape.empty() || count == 0 || count != values.values.size())
        return Failure{"The input of the network \"" + loaded_->name + "\" doesn't fill its shape"};
    try {
        loaded_->net.setInput(cv::Mat(values.shape, CV_32F, const_cast<float*>(values.values.data())), input);
        const cv::Mat result = loaded_->net.forward(output);
        if (result.type() == CV_32F && result.isContinuous())
            return Tensor{{result.size.p, result.size.p + result.dims}, {result.ptr<float>(), result.ptr<float>() + result.total()}};
    } catch (const std::exception&) {   // an unknown name, or a shape that the network doesn't take
    }
    return Failure{"The network \"" + loaded_->name + "\" gives no \"" + output + "\" for this \"" + input + "\""};
}

fs::path modelFile(const std::string& name) { return fs::path(ORVALIS_MODELS) / (name + ".onnx"); }

}  // namespace ml
