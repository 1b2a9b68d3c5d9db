#include "core/geometry/DepthImages.h"

Pixels16 convertDepthTo16(const PixelsF& metres) {
    Pixels16 stored(metres.width, metres.height);
    for (size_t i = 0; i < stored.data.size(); ++i) {
        float millimetres = metres.data[i] * 1000;
        bool fits = millimetres >= 0 && millimetres < 65535.5f;  // false for NaN
        stored.data[i] = uint16_t(fits ? double(millimetres) + 0.5 : 0);
    }
    return stored;
}
