#pragma once

#include <cstddef>
#include <functional>
#include <vector>

/// Runs `body(begin, end)` over [0, count) in ranges of about `grain`, on all cores.
/// The first exception of a body reaches the caller. Each index must write its own slot only,
/// so that one core and eight give the same result.
void parallelRanges(size_t count, size_t grain, const std::function<void(size_t begin, size_t end)>& body);

/// Runs `body(i)` for every i in [0, count), on all cores. For cheap bodies choose a larger `grain`.
template <class Body>
void parallelFor(size_t count, Body&& body, size_t grain = 1) {
    parallelRanges(count, grain, [&](size_t begin, size_t end) {
        for (size_t i = begin; i < end; ++i) body(i);
    });
}

/// Resizes an array of plain numbers. Much of the time of a large one goes into the first touch of
/// its memory, which this does on all cores.
template <class T>
void parallelResize(std::vector<T>& array, size_t size) {
    if (size > array.capacity()) {
        array.reserve(size);
        constexpr size_t page = 4096;
        char* memory = reinterpret_cast<char*>(array.data() + array.size());
        parallelFor((size - array.size()) * sizeof(T) / page, [&](size_t i) {
            *const_cast<volatile char*>(memory + i * page) = 0;
        }, 512);
    }
    array.resize(size);
}

/// How many threads the loops use.
size_t parallelThreads();
