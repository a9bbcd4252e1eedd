#include "sync_engine/session/commands/gzip.h"

#include "plugin_support/wire/byte_stream.h"

#include <array>
#include <zlib.h>

namespace halvesta {
namespace {

// zlib's 32 KB window. Adding one of the next two numbers selects gzip, or automatic detection of the format.
constexpr int window = MAX_WBITS;
constexpr int gzip = 16;
constexpr int gzip_or_zlib = 32;

void set_input(z_stream& stream, const void* data, std::size_t length) {
    stream.next_in = static_cast<Bytef*>(const_cast<void*>(data)); // zlib only reads it
    stream.avail_in = static_cast<uInt>(length);
}

template <int (*End)(z_stream*)>
struct stream_owner {
    z_stream stream{};
    ~stream_owner() { End(&stream); }
};

} // namespace

int deflateCompress(const void* data, std::size_t length, std::string& out) {
    stream_owner<deflateEnd> owner;
    z_stream& stream = owner.stream;
    constexpr int max_memory_level = 9;
    if (deflateInit2(&stream, Z_DEFAULT_COMPRESSION, Z_DEFLATED, window + gzip, max_memory_level,
                     Z_DEFAULT_STRATEGY) != Z_OK)
        return 1;
    set_input(stream, data, length);
    out.resize(deflateBound(&stream, length));
    stream.next_out = reinterpret_cast<Bytef*>(out.data());
    stream.avail_out = static_cast<uInt>(out.size());
    if (deflate(&stream, Z_FINISH) != Z_STREAM_END) return 1;
    out.resize(stream.total_out);
    // The service expects a header that claims the best compression and an unknown operating system.
    out[8] = '\x02';
    out[9] = '\xFF';
    return 0;
}

int deflateUncompress(const void* data, std::size_t length, std::string& out) {
    stream_owner<inflateEnd> owner;
    z_stream& stream = owner.stream;
    if (inflateInit2(&stream, window + gzip_or_zlib) != Z_OK) return Z_MEM_ERROR;
    set_input(stream, data, length);
    out.clear();
    std::array<char, 16 << 10> piece;
    for (;;) {
        stream.next_out = reinterpret_cast<Bytef*>(piece.data());
        stream.avail_out = piece.size();
        const int result = inflate(&stream, Z_NO_FLUSH);
        const std::size_t inflated = piece.size() - stream.avail_out;
        if (inflated > max_inflated_size - out.size()) return Z_MEM_ERROR;
        out.append(piece.data(), inflated);
        switch (result) {
        case Z_OK: break;
        case Z_STREAM_END: return Z_OK;
        case Z_MEM_ERROR: return Z_MEM_ERROR;
        case Z_STREAM_ERROR:
            throw plugin_support::p2p_cmd_exception_protocol_err("deflateUncompress Z_STREAM_ERROR!");
        default: return Z_DATA_ERROR;
        }
    }
}

} // namespace halvesta
