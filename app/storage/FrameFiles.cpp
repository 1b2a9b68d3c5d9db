#include "app/storage/FrameFiles.h"

#include "app/storage/CameraFrame.h"
#include "core/geometry/DepthImages.h"

#include <algorithm>

namespace fs = std::filesystem;

Result<void> writeFrameImage(const fs::path& folder, int64_t index, const Pixels8& image, bool portrait) {
    auto written = writeJpeg(folder / frameFileName("frame", index, "jpg"), image, 80);
    if (!written || index != 0) return written;
    return writeThumbnail(folder, image, portrait);
}

Result<void> writeThumbnail(const fs::path& folder, const Pixels8& image, bool portrait) {
    Pixels8 small = resized(image, std::max(1, image.width / 4), std::max(1, image.height / 4));
    return writeJpeg(folder / "thumb_00000.jpg", portrait ? rotated(small, 1) : small, 90);
}

Result<void> writeDepthImage(const fs::path& folder, int64_t index, const PixelsF& metres) {
    return writePng(folder / frameFileName("depth", index, "png"), convertDepthTo16(metres));
}

Result<void> writeConfidenceImage(const fs::path& folder, int64_t index, const Pixels8& levels) {
    return writePng(folder / frameFileName("conf", index, "png"), levels);
}
