/*
 * Hashes content in levels: MD5 for each block, SHA-1 over the block digests of a chunk, and SHA-1
 * over the chunk hashes for the whole. Data may reach a chunk in several pieces before it is
 * finished.
 */
#include "sync_engine/state/hashing/content_id.h"

#include "plugin_support/base/assertion.h"
#include "plugin_support/crypto/md5_blocks.h"
#include "sync_engine/state/tree/file_node.h"

#include <array>
#include <utility>

namespace halvesta {
namespace {

std::string finish_digest(plugin_support::sha1_context& sha1) {
    std::array<std::uint8_t, 20> digest;
    sha1.final(digest);
    // These are 20 raw bytes, not hex text, so the string may contain zeros.
    return {digest.begin(), digest.end()};
}

} // namespace

void chunk_hasher::add(std::string_view data) {
    // Each call closes its last block, so only the last piece of a chunk may end within a block.
    debug_assert(!has_short_block_);
    has_short_block_ = data.size() % hash_block_size != 0;
    constexpr std::size_t eight_blocks = 8 * hash_block_size;
    for (; data.size() >= eight_blocks; data.remove_prefix(eight_blocks)) {
        const auto digests = plugin_support::md5_of_eight_blocks(data.data(), hash_block_size);
        chunk_.update(digests.data(), sizeof digests);
    }
    // Ten and a half blocks leave two full ones and a short one here, after eight were hashed
    // together.
    for (; !data.empty(); data.remove_prefix(std::min(hash_block_size, data.size()))) {
        const std::string_view block = data.substr(0, hash_block_size);
        plugin_support::md5_digest digest;
        block_.update(block.data(), block.size());
        block_.final(digest);
        chunk_.update(digest.data(), digest.size());
    }
}

std::string chunk_hasher::finish() {
    has_short_block_ = false;
    return finish_digest(chunk_);
}

std::string hash_chunk(std::string_view data) {
    chunk_hasher hasher;
    hasher.add(data);
    return hasher.finish();
}

std::string make_content_id(std::span<const std::string> chunk_hashes) {
    if (chunk_hashes.empty()) return no_content_id;
    // A single chunk's hash is not hashed again.
    if (chunk_hashes.size() == 1) return chunk_hashes[0];
    plugin_support::sha1_context sha1;
    for (const std::string& hash : chunk_hashes) sha1.update(hash.data(), hash.size());
    return finish_digest(sha1);
}

} // namespace halvesta
