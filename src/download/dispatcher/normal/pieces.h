// How an idle peer's next piece is cut out of a segment. The candidates of several segments are compared by
// their scores.
#pragma once

#include "plugin_support/ranges/range.h"

#include <optional>

namespace wendle {

// For products of file positions.
__extension__ using wide_integer = __int128;

struct piece_rules {
    std::uint64_t block_size;     // 1 for no alignment
    std::uint64_t min_divide_len; // no piece is cut shorter
};

struct scored_piece {
    plugin_support::range bytes;
    wide_integer score; // the higher, the fewer small gaps it leaves
};

// Each returns a piece of at most `wanted` bytes inside the segment and `allowed`, which overlap.
//
// Of a free segment it is the front or the back, and preferably ends or begins with a block.
scored_piece free_piece(plugin_support::range segment, plugin_support::range allowed, std::uint64_t wanted,
                        const piece_rules& rules);
// Of an occupied one it is the back, and at most half. Returns nothing if the segment is too short for that.
std::optional<scored_piece> occupied_piece(plugin_support::range segment, plugin_support::range allowed,
                                           std::uint64_t wanted, const piece_rules& rules);

} // namespace wendle
