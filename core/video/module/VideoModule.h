#pragma once

#include "core/base/Pixels.h"

#include <memory>

// Reading and writing videos needs 200 libraries, which would slow down every start of the program. So they hang on a
// library of its own, loaded with the first video. This is what it offers.
namespace video {

struct Decoder {
    int count = 0, width = 0, height = 0;
    double picturesPerSecond = 0;
    virtual ~Decoder() = default;
    /// Nothing when there is no such picture or it is damaged.
    virtual Pixels8 picture(int number) = 0;
};

struct Encoder {
    virtual ~Encoder() = default;   ///< finishes the file
    virtual void add(const Pixels8& picture) = 0;
};

/// Both give null when the file can't be opened.
struct Module {
    std::unique_ptr<Decoder> (*open)(const char* file);
    std::unique_ptr<Encoder> (*create)(const char* file, int width, int height, double picturesPerSecond);
};

}
