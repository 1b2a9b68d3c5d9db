#pragma once

#include <cstddef>
#include <new>
#include <sys/mman.h>
#include <utility>

/// A typed array whose memory costs nothing until it is touched; untouched elements are all zero bits.
/// Its address stays the same for life.
template <class T>
class GpuMat {
public:
    int width = 0, height = 0;
    size_t num_elems = 0;
    T* data = nullptr;

    GpuMat() = default;
    /// Throws std::bad_alloc when the address space can't be had.
    explicit GpuMat(int width, int height = 1) : width(width), height(height), num_elems(size_t(width) * size_t(height)) {
        if (!num_elems) return;
        void* memory = mmap(nullptr, size_bytes(), PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS | MAP_NORESERVE, -1, 0);
        if (memory == MAP_FAILED) throw std::bad_alloc();
        madvise(memory, size_bytes(), MADV_HUGEPAGE);  // the first touch of small pages is slow
        data = static_cast<T*>(memory);
    }
    ~GpuMat() {
        if (data) munmap(data, size_bytes());
    }
    GpuMat(GpuMat&& other) noexcept { swap(other); }
    GpuMat& operator=(GpuMat&& other) noexcept {
        swap(other);
        return *this;
    }

    size_t size_bytes() const { return num_elems * sizeof(T); }
    T& operator[](size_t i) { return data[i]; }
    const T& operator[](size_t i) const { return data[i]; }

private:
    void swap(GpuMat& other) {
        std::swap(width, other.width);
        std::swap(height, other.height);
        std::swap(num_elems, other.num_elems);
        std::swap(data, other.data);
    }
};
