#include "core/Fusion/IFusion.h"

Pixels8 predictedPicture(IFusion& engine) {
    const ColorRenderBuffer buffer = engine.getColorRenderBuffer();
    Pixels8 picture(buffer.width, buffer.height, 4);
    for (size_t i = 0; i < picture.data.size(); ++i)
        picture.data[i] = buffer.bytes ? buffer.bytes[i] : uint8_t(buffer.floats[i] * 255 + 0.5f);
    return picture;
}
