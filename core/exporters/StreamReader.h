#pragma once

#include "core/base/OutputFile.h"

#include <optional>
#include <string>
#include <string_view>

/// The lines of a file, read chunk by chunk.
class StreamReader {
public:
    static Result<StreamReader> open(const std::filesystem::path& path, std::string delimiter = "\n", size_t chunkSize = 4096);

    /// The next line without its delimiter, valid until the next call; nothing at the end.
    /// A delimiter that ends the file begins no further line.
    std::optional<std::string_view> nextLine();

private:
    StreamReader(InputFile file, std::string delimiter, size_t chunkSize)
        : file_(std::move(file)), delimiter_(std::move(delimiter)), chunkSize_(chunkSize) {}

    InputFile file_;
    std::string delimiter_, buffer_;
    size_t chunkSize_, begin_ = 0;  ///< of the unread rest of `buffer_`
    uint64_t position_ = 0;         ///< in the file, behind `buffer_`
};
