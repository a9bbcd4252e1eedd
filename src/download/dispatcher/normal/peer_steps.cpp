/*
 * Finds pieces for peers by trying every suitable stretch and keeping the one with the best score.
 * Idle peers are served before those that can take a top-up, and each piece is entered in the map
 * at once, so that the next peer chooses from what is left. A peer for which nothing is found
 * stays in its list, where a later step can still serve it.
 */
#include "download/dispatcher/normal/peer_steps.h"

#include "download/dispatcher/normal/idle_pipes.h"

namespace wendle {

using plugin_support::range;
using plugin_support::range_queue;

namespace {

// Calls `give` with each peer and the length that it should get. It returns the length that the peer got.
template <class Function>
void sweep_peers(peer_lists& peers, std::uint32_t idle_factor, Function give) {
    // This sweep must come first, because it feeds the second. With an expected length of 64 KiB
    // and a factor of 2, an idle peer asks for 128 KiB; if it gets only 40 KiB, it moves to the
    // top-up list and is tried again in the same call.
    sweep(peers.idle, [&](const pipe_snapshot* peer) {
        const std::uint64_t given = give(peer, std::uint64_t{idle_factor} * peer->expected_length);
        if (given != 0 && given <= peer->expected_length) peers.topup.push_back(peer);
        return given != 0;
    });
    sweep(peers.topup, [&](const pipe_snapshot* peer) { return give(peer, peer->expected_length) != 0; });
}

// Of equally good pieces it keeps the last.
void keep_best(std::optional<scored_piece>& best, const std::optional<scored_piece>& other) {
    if (other && (!best || other->score >= best->score)) best = other;
}

} // namespace

void give_candidates(segment_map& map, peer_lists& peers, const range_queue& candidates,
                     const peer_rules& rules) {
    range_queue free;
    for (const range& candidate : candidates.ranges())
        for (const segment& each : map.overlapping(candidate))
            if (each.is_free()) free.add_range(range::intersection(each.bytes, candidate));

    // Pieces are scored within the free part of a candidate, not within the whole segment around
    // it. `free` is not read from the map again, so each assigned piece has to be taken out of it
    // too, or the next peer could get the same bytes.
    sweep_peers(peers, rules.idle_factor, [&](const pipe_snapshot* peer, std::uint64_t wanted) {
        std::optional<scored_piece> best;
        range_queue owned;
        for (const range& part : free.ranges()) {
            peer->own_ranges.intersect_range_to(part, owned);
            for (const range& allowed : owned.ranges())
                keep_best(best, free_piece(part, allowed, wanted, rules.pieces));
        }
        if (!best) return std::uint64_t{0};
        map.assign_sole(best->bytes, peer);
        free.remove_range(best->bytes);
        return best->bytes.length();
    });
}

void give_any_pieces(segment_map& map, peer_lists& peers, const peer_rules& rules) {
    sweep_peers(peers, rules.idle_factor, [&](const pipe_snapshot* peer, std::uint64_t wanted) {
        std::optional<scored_piece> best;
        for (const range& allowed : peer->own_ranges.ranges()) {
            for (const segment& each : map.overlapping(allowed)) {
                // What a peer fetches already is left alone. Segments that only other pipes fetch
                // can still give up their back.
                if (!each.is_wanted() || std::ranges::any_of(each.pipes, &pipe_snapshot::is_peer)) continue;
                keep_best(best, each.is_free() ? free_piece(each.bytes, allowed, wanted, rules.pieces)
                                               : occupied_piece(each.bytes, allowed, wanted, rules.pieces));
            }
        }
        if (!best) return std::uint64_t{0};
        // In an occupied segment this takes the piece away from the pipes that had it; they keep
        // the bytes before and after it.
        map.assign_sole(best->bytes, peer);
        return best->bytes.length();
    });
}

range_queue unaligned_fragments(const range_queue& undownloaded, std::uint64_t block_size,
                                std::uint64_t file_size) {
    range_queue fragments;
    for (const range& r : undownloaded.ranges()) {
        // With blocks of 100 bytes, a missing range from 250 to 730 has its boundaries at 300 and
        // 700, which gives the fragments 250 to 300 and 700 to 730.
        const std::uint64_t first_boundary = (r.pos() + block_size - 1) / block_size * block_size;
        const std::uint64_t last_boundary = r.end() - r.end() % block_size;
        fragments.add_range(range::between(r.pos(), std::min(first_boundary, r.end())));
        // A range that lies inside one block, such as 310 to 350, was added whole above and must
        // not be added again. The end of the file counts as a block's end, even if the last block
        // is short.
        if (r.end() != file_size && r.end() > first_boundary)
            fragments.add_range(range::between(last_boundary, r.end()));
    }
    return fragments;
}

} // namespace wendle
