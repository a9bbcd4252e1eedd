// The steps by which a dispatch pass finds work for peers, whose sources have only parts of the file.
#pragma once

#include "download/dispatcher/normal/pieces.h"
#include "download/dispatcher/normal/segment_map.h"

namespace wendle {

struct peer_lists {
    pipe_list idle;  // they have nothing useful to fetch
    pipe_list topup; // they will soon have done their work, and can take a piece more

    bool empty() const { return idle.empty() && topup.empty(); }
};

struct peer_rules {
    piece_rules pieces;
    std::uint32_t idle_factor; // an idle peer gets so many times its expected length
};

// Each gives a piece to every peer that can use one, and takes it out of its list. An idle peer that got no
// more than its expected length is listed for a further piece.
//
// The first takes the pieces from the free parts of `candidates`, the second from wherever it suits the map.
void give_candidates(segment_map& map, peer_lists& peers, const plugin_support::range_queue& candidates,
                     const peer_rules& rules);
void give_any_pieces(segment_map& map, peer_lists& peers, const peer_rules& rules);

// Returns the parts of blocks at which the missing ranges begin and end.
plugin_support::range_queue unaligned_fragments(const plugin_support::range_queue& undownloaded,
                                                std::uint64_t block_size, std::uint64_t file_size);

} // namespace wendle
