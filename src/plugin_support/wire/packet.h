// The packets of the tracker, seed, configuration, statistics and update servers: a head of 12 bytes with the
// protocol version, the sequence number and the length of the rest, all big-endian, and the rest.
//
// The rest is usually encrypted with AES-128, block by block, under a key that is derived from the head and
// the setting "cipher_constant" of "system". Whoever knows that constant can read and write packets, so it
// hides them from a passing look and proves nothing.
#pragma once

#include <cstddef>
#include <cstdint>
#include <string>
#include <string_view>

namespace plugin_support {

struct packet {
    static constexpr std::size_t head_length = 12;
    static constexpr std::size_t block_length = 16;
    static constexpr std::uint32_t protocol_version = 101;

    std::uint32_t version = protocol_version;
    std::uint32_t sequence = 0;
    std::string rest;

    // Throws if there are fewer than 12 bytes. The length in the head is not read.
    static packet split(std::string_view bytes);
    // Returns the head and the rest.
    std::string join() const;

    // Returns true if the rest consists of whole blocks, as it always does when it is encrypted.
    bool may_be_encrypted() const { return !rest.empty() && rest.size() % block_length == 0; }
    void encrypt();
    // Returns false, and leaves the rest as it is, if that was not encrypted with our constant: if it is not
    // made of whole blocks, or its decrypted form does not end with padding.
    bool decrypt();
};

// The compression of a command's fields, which are the end of the rest. Both throw if zlib fails, and the
// second also if the result is more than 16 times as long as the input.
std::string compress_fields(std::string_view fields);
std::string uncompress_fields(std::string_view compressed);

} // namespace plugin_support
