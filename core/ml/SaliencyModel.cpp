#include "core/ml/SaliencyModel.h"

namespace ml {

Result<PixelsF> SaliencyModel::predict(const Pixels8& rgb) {
    if (!network_) network_ = Network::load(file_);
    if (!*network_) return network_->failure();
    if (rgb.empty() || rgb.channels != 3) return Failure{"The picture has no colors"};
    if (rgb.width != size || rgb.height != size) return predict(resized(rgb, size, size));

    constexpr size_t pixels = size_t(size) * size;
    Tensor input{{1, 3, size, size}, std::vector<float>(3 * pixels)};
    for (size_t i = 0; i < pixels; ++i)
        for (size_t c = 0; c < 3; ++c) input.values[c * pixels + i] = float(rgb.data[3 * i + c]);
    auto result = (*network_)->predict("input_1", input, "4404");
    if (!result) return result.failure();
    if (result->values.size() < pixels) return Failure{"The network gives no map of the picture"};
    PixelsF map;
    map.width = map.height = size;
    map.data = std::move(result->values);
    map.data.resize(pixels);   // the first plane is the map
    return map;
}

}  // namespace ml
