// The ids by which the service knows contents.
#pragma once

#include "plugin_support/crypto/digest.h"

#include <span>
#include <string>
#include <string_view>

namespace halvesta {

inline constexpr std::size_t hash_block_size = 4096;

// Computes the 20 bytes that identify a chunk: the SHA-1 of the MD5 digests of its blocks of 4096 bytes.
class chunk_hasher {
public:
    // Adds the chunk's next bytes: whole blocks, except at its end.
    void add(std::string_view data);
    // Returns the chunk's hash, and begins another chunk.
    std::string finish();

private:
    plugin_support::md5_context block_;
    plugin_support::sha1_context chunk_;
    bool has_short_block_ = false; // then it is complete
};

// Returns the hash of a whole chunk.
std::string hash_chunk(std::string_view data);

// Returns the id of a file with these chunks, given by their hashes. A single chunk's hash is also that of
// the file, and an empty file has no_content_id.
std::string make_content_id(std::span<const std::string> chunk_hashes);

} // namespace halvesta
