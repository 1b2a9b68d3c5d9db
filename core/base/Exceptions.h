#pragma once

#include <stdexcept>
#include <string>

namespace util {

struct Exception : std::runtime_error {
    using std::runtime_error::runtime_error;
};

/// A file that can't be opened, read or written.
struct FileException : Exception {
    std::string filename;
    FileException(std::string filename, const std::string& reason) : Exception(reason), filename(std::move(filename)) {}
};

}
