#include "core/exporters/Deflate.h"

#include "core/base/Parallel.h"

#include <algorithm>
#include <new>
#include <vector>
#include <zlib.h>

std::string deflatePieceOf(std::string_view piece, std::string_view before, bool last) {
    z_stream stream{};
    if (deflateInit2(&stream, Z_DEFAULT_COMPRESSION, Z_DEFLATED, -15, 8, Z_DEFAULT_STRATEGY) != Z_OK) throw std::bad_alloc();
    before = before.substr(before.size() - std::min<size_t>(before.size(), 32768));
    if (!before.empty()) deflateSetDictionary(&stream, reinterpret_cast<const Bytef*>(before.data()), uInt(before.size()));
    std::string packed(deflateBound(&stream, piece.size()) + 16, '\0');
    stream.next_in = reinterpret_cast<Bytef*>(const_cast<char*>(piece.data()));
    stream.avail_in = uInt(piece.size());
    stream.next_out = reinterpret_cast<Bytef*>(packed.data());
    stream.avail_out = uInt(packed.size());
    deflate(&stream, last ? Z_FINISH : Z_SYNC_FLUSH);
    packed.resize(stream.total_out);
    deflateEnd(&stream);
    return packed;
}

std::string zlibCompressed(std::string_view bytes) {
    const size_t count = std::max<size_t>(1, (bytes.size() + deflatePiece - 1) / deflatePiece);
    struct Piece { std::string packed; uLong checksum; size_t size; };
    std::vector<Piece> pieces(count);
    parallelFor(count, [&](size_t i) {
        const std::string_view piece = bytes.substr(i * deflatePiece, deflatePiece);
        pieces[i] = {deflatePieceOf(piece, bytes.substr(0, i * deflatePiece), i + 1 == count),
                     adler32(1, reinterpret_cast<const Bytef*>(piece.data()), uInt(piece.size())), piece.size()};
    });
    std::string stream = "\x78\x9c";
    uLong checksum = 1;
    for (const Piece& piece : pieces) {
        stream += piece.packed;
        checksum = adler32_combine(checksum, piece.checksum, z_off_t(piece.size));
    }
    for (int shift = 24; shift >= 0; shift -= 8) stream += char(checksum >> shift);
    return stream;
}
