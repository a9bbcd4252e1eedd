#include "plugin_support/wire/packet.h"

#include "plugin_support/crypto/aes.h"
#include "plugin_support/crypto/digest.h"
#include "plugin_support/host_access/setting.h"
#include "plugin_support/wire/byte_stream.h"

#include <algorithm>
#include <bit>
#include <memory>
#include <zlib.h>

namespace plugin_support {
namespace {

// Returns the cipher of a packet with this head.
CAES cipher_of(const packet& packet) {
    const auto constant = static_cast<std::uint32_t>(module_setting.get_int("system", "cipher_constant", 0));
    const std::uint32_t sum = packet.version + packet.sequence + constant;
    std::array<std::uint8_t, packet::block_length> key;
    md5_context digest;
    digest.update(&sum, sizeof sum); // little-endian
    digest.final(key);
    return CAES(packet::block_length, key.data());
}

const Bytef* as_bytes(std::string_view text) {
    return reinterpret_cast<const Bytef*>(text.data());
}

} // namespace

packet packet::split(std::string_view bytes) {
    byte_stream in(bytes.data(), bytes.size());
    packet result;
    result.version = network_order(in.read_u32());
    result.sequence = network_order(in.read_u32());
    in.read_u32(); // the length
    result.rest = bytes.substr(head_length);
    return result;
}

std::string packet::join() const {
    std::string bytes(head_length, '\0');
    byte_stream out(bytes.data(), bytes.size());
    out.write_u32(network_order(version));
    out.write_u32(network_order(sequence));
    out.write_u32(network_order(static_cast<std::uint32_t>(rest.size())));
    return bytes += rest;
}

void packet::encrypt() {
    CAES cipher = cipher_of(*this);
    const std::size_t padding = block_length - rest.size() % block_length;
    rest.append(padding, static_cast<char>(padding));
    for (std::size_t i = 0; i < rest.size(); i += block_length) cipher.encrypt_block(&rest[i], &rest[i]);
}

bool packet::decrypt() {
    if (!may_be_encrypted()) return false;
    CAES cipher = cipher_of(*this);
    std::string text = rest;
    for (std::size_t i = 0; i < text.size(); i += block_length) cipher.decrypt_block(&text[i], &text[i]);
    const auto padding = static_cast<unsigned char>(text.back());
    if (padding < 1 || padding > block_length) return false;
    text.resize(text.size() - padding);
    rest = std::move(text);
    return true;
}

// Like zlib's compress(), but with a window and tables that fit the fields: to allocate the usual 256 KiB
// would take longer than to compress a short record.
std::string compress_fields(std::string_view fields) {
    const int window_bits = std::clamp<int>(std::bit_width(fields.size()), 9, MAX_WBITS);
    const int memory_level = window_bits - 7; // 8 for the largest window, as in compress()
    z_stream stream{};
    if (deflateInit2(&stream, Z_DEFAULT_COMPRESSION, Z_DEFLATED, window_bits, memory_level,
                     Z_DEFAULT_STRATEGY) != Z_OK)
        throw p2p_cmd_exception("no enough space to compress..");
    const std::unique_ptr<z_stream, decltype(&deflateEnd)> end(&stream, deflateEnd);
    std::string compressed(deflateBound(&stream, fields.size()), '\0');
    stream.next_in = const_cast<Bytef*>(as_bytes(fields)); // zlib only reads it
    stream.avail_in = static_cast<uInt>(fields.size());
    stream.next_out = reinterpret_cast<Bytef*>(compressed.data());
    stream.avail_out = static_cast<uInt>(compressed.size());
    if (deflate(&stream, Z_FINISH) != Z_STREAM_END) throw p2p_cmd_exception("no enough space to compress..");
    compressed.resize(stream.total_out);
    return compressed;
}

std::string uncompress_fields(std::string_view compressed) {
    constexpr std::size_t largest_growth = 16;
    for (std::size_t growth = 2; growth <= largest_growth; growth *= 2) {
        std::string fields((compressed.size() + packet::head_length) * growth, '\0');
        uLongf length = fields.size();
        const int result = ::uncompress(reinterpret_cast<Bytef*>(fields.data()), &length,
                                        as_bytes(compressed), compressed.size());
        fields.resize(length);
        if (result == Z_OK) return fields;
        if (result != Z_BUF_ERROR) break;
    }
    throw p2p_cmd_exception(" uncompress error! ");
}

} // namespace plugin_support
