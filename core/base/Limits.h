#pragma once

#include <cstdint>

/// The most that a file may have, whatever its header promises. Beyond lies no honest one, but memory for all of it might be taken.
namespace limits {
constexpr uint64_t recordBytes = 16 << 20;         // parsed, a record takes many times as much
constexpr uint64_t depthPixels = 1 << 24;          // confidence images too; many are read together
constexpr uint64_t photographPixels = 1 << 27;
constexpr uint64_t texturePixels = 1 << 30;        // ours have up to 32768 pixels a side
constexpr uint64_t wholeFileBytes = uint64_t(4) << 30;
constexpr uint64_t emptyBytes = 1 << 28;           // of a file's length that take no place on the disk
}
