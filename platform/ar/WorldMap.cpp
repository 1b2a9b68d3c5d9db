/*
 * Stores a world map as one small binary file and reads it back. No length is written: the reader
 * takes whatever follows the mark and matrix as the place, so both functions must keep the same
 * order and sizes.
 */
#include "platform/ar/WorldMap.h"

#include "core/base/OutputFile.h"

#include <cmath>
#include <cstring>

namespace ar {
namespace {
// The mark, the 16 elements column by column (little-endian floats), then the place to the end of the file.
constexpr std::string_view mark = "orvalis map 1\n";
constexpr size_t matrixBytes = 16 * sizeof(float), longestPlace = 1024;
}

Result<void> writeWorldMap(const std::filesystem::path& path, const WorldMap& map) {
    if (map.place.size() > longestPlace || !map.placeFromWorld.allFinite()) return Failure{"The world map can't be stored"};
    std::string bytes(mark);
    bytes.append(reinterpret_cast<const char*>(map.placeFromWorld.data()), matrixBytes);
    bytes += map.place;
    return writeFile(path, bytes);
}

Result<WorldMap> readWorldMap(const std::filesystem::path& path) {
    const Failure unknown{"\"" + path.string() + "\" is not a world map"};
    std::error_code error;
    const auto size = std::filesystem::file_size(path, error);
    if (error) return Failure{"Can't read \"" + path.string() + "\": " + error.message()};
    // With 14 bytes of mark and 64 of matrix, 78 to 1102 bytes pass; 78 means an empty place.
    // Checking before the read keeps a huge file out of memory.
    if (size < mark.size() + matrixBytes || size > mark.size() + matrixBytes + longestPlace) return unknown;
    auto bytes = readFile(path);
    if (!bytes) return bytes.failure();
    if (bytes->size() != size || !bytes->starts_with(mark)) return unknown;
    WorldMap map;
    // The floats start at byte 14, which needn't be aligned for them, hence the copy.
    std::memcpy(map.placeFromWorld.data(), bytes->data() + mark.size(), matrixBytes);
    map.place = bytes->substr(mark.size() + matrixBytes);
    const Eigen::Matrix3f turn = map.placeFromWorld.topLeftCorner<3, 3>();
    // Scale and skew fail here: 1.01 along an axis gives 1.0201 on the diagonal, beyond the
    // tolerance.
    const bool rigid = map.placeFromWorld.allFinite() && (turn * turn.transpose()).isIdentity(1e-3f) &&
                       map.placeFromWorld.row(3) == Eigen::RowVector4f(0, 0, 0, 1);
    if (!rigid) return unknown;
    return map;
}

}
