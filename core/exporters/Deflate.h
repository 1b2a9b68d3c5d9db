#pragma once

#include <string>
#include <string_view>

/// Bytes per piece of a stream: pieces are compressed at once, on all cores.
constexpr size_t deflatePiece = 1 << 20;

/// One piece of a raw deflate stream. `before` is what the stream held ahead of it, to refer back to; may be empty.
std::string deflatePieceOf(std::string_view piece, std::string_view before, bool last);

/// The whole as a zlib stream, with header and checksum.
std::string zlibCompressed(std::string_view bytes);
