// A file's chunks as the journal stores them: their hashes in hexadecimal, in file order, joined with ";".
#pragma once

#include "sync_engine/base/block.h"

#include <span>
#include <string_view>
#include <vector>

namespace halvesta {

inline constexpr std::uint64_t file_chunk_size = 4 << 20;

// Returns the bytes of a chunk. The last one may be short, and one beyond the file's end is empty.
plugin_support::range file_chunk_range(std::uint64_t index, std::uint64_t file_size);

// Returns the text of the blocks, which may come in any order.
std::string block_list_to_text(std::span<const block_base> blocks);

// Returns one block for each piece of the text, with an empty hash if the piece is not hexadecimal.
std::vector<block_base> block_list_from_text(std::string_view text, std::int64_t file_size);

} // namespace halvesta
