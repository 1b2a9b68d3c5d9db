#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <cstring>

/// The checksum of a reflected polynomial, eight bytes a step.
template <uint32_t polynomial>
class Checksum {
public:
    /// `seed` is 0, or an earlier result that these bytes continue.
    static uint32_t checksum(uint32_t seed, const void* bytes, size_t size) {
        auto next = static_cast<const unsigned char*>(bytes);
        uint32_t crc = ~seed;
        for (; size >= 8; size -= 8, next += 8) {
            uint32_t low, high;
            std::memcpy(&low, next, 4), std::memcpy(&high, next + 4, 4);
            low ^= crc;
            crc = table[7][low & 255] ^ table[6][low >> 8 & 255] ^ table[5][low >> 16 & 255] ^ table[4][low >> 24] ^
                  table[3][high & 255] ^ table[2][high >> 8 & 255] ^ table[1][high >> 16 & 255] ^ table[0][high >> 24];
        }
        for (; size; --size, ++next) crc = table[0][(crc ^ *next) & 255] ^ crc >> 8;
        return ~crc;
    }

private:
    /// Row k holds what a byte does once k more zero bytes have followed it.
    static constexpr std::array<std::array<uint32_t, 256>, 8> table = [] {
        std::array<std::array<uint32_t, 256>, 8> rows{};
        for (uint32_t byte = 0; byte < 256; ++byte) {
            uint32_t crc = byte;
            for (int bit = 0; bit < 8; ++bit) crc = crc & 1 ? polynomial ^ crc >> 1 : crc >> 1;
            rows[0][byte] = crc;
        }
        for (size_t row = 1; row < 8; ++row)
            for (size_t byte = 0; byte < 256; ++byte)
                rows[row][byte] = rows[0][rows[row - 1][byte] & 255] ^ rows[row - 1][byte] >> 8;
        return rows;
    }();
};

using CRC32 = Checksum<0xEDB88320>;   ///< of ZIP archives
using CRC32C = Checksum<0x82F63B78>;  ///< of the pages of E57 files
