#pragma once

#include <cstring>
#include <string>
#include <string_view>
#include <type_traits>
#include <vector>

/// Appends plain numbers as they lie in memory (little-endian), one after another.
template <class... Numbers>
void appendBytes(std::string& bytes, Numbers... numbers) {
    static_assert((std::is_arithmetic_v<Numbers> && ...));
    (bytes.append(reinterpret_cast<const char*>(&numbers), sizeof numbers), ...);
}

/// The elements of an array of plain numbers as bytes.
template <class T>
std::string_view bytesOf(const std::vector<T>& numbers) {
    static_assert(std::is_arithmetic_v<T>);
    return {reinterpret_cast<const char*>(numbers.data()), numbers.size() * sizeof(T)};
}

/// Overwrites bytes written before, for sizes and positions known only later.
template <class Number>
void putBytes(std::string& bytes, size_t position, Number number) {
    std::memcpy(bytes.data() + position, &number, sizeof number);
}
