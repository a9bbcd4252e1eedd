/*
 * Proposes a piece of a segment for a peer and scores it, so that the caller can compare proposals
 * from different segments. The scores are sums of squared lengths, which favour long pieces and
 * one large gap over two small ones.
 */
#include "download/dispatcher/normal/pieces.h"

namespace wendle {

using plugin_support::range;

namespace {

// Lengths above 2^62 count as that, so that the sums below fit.
wide_integer square(std::uint64_t length) {
    // The square is then at most 2^124, and the four that rate() adds up come to 2^126, which a
    // signed 128-bit integer holds.
    const wide_integer bounded = std::min(length, std::uint64_t{1} << 62);
    return bounded * bounded;
}

// Returns true if a cut at a block boundary would save the piece from beginning and ending inside blocks.
bool can_be_aligned(range piece, std::uint64_t block_size) {
    return piece.pos() % block_size != 0 && piece.end() % block_size != 0 &&
           piece.pos() / block_size != piece.end() / block_size;
}

// In a segment of 100 bytes, a piece of 40 at the front scores 0 + 3,200 + 3,600 - 10,000 =
// -3,200, but one in the middle 900 + 3,200 + 900 - 10,000 = -5,000. A piece that fills the
// segment scores 10,000.
scored_piece rate(range piece, range segment) {
    return {piece, square(piece.pos() - segment.pos()) + 2 * square(piece.length()) +
                       square(segment.end() - piece.end()) - square(segment.length())};
}

} // namespace

scored_piece free_piece(range segment, range allowed, std::uint64_t wanted, const piece_rules& rules) {
    const range overlap = range::intersection(segment, allowed);
    const std::uint64_t length = std::min(wanted, overlap.length());
    range front(overlap.pos(), length);
    range back(overlap.end() - length, length);
    // With blocks of 100 bytes, a front from 150 to 350 is cut to end at 300, provided that the
    // remaining 150 bytes are not below the minimum.
    if (can_be_aligned(front, rules.block_size)) {
        const std::uint64_t cut = front.end() - front.end() % rules.block_size;
        if (cut - front.pos() >= rules.min_divide_len) front = range::between(front.pos(), cut);
    }
    if (can_be_aligned(back, rules.block_size)) {
        const std::uint64_t cut = back.pos() - back.pos() % rules.block_size + rules.block_size;
        if (cut + rules.min_divide_len <= back.end()) back = range::between(cut, back.end());
    }
    // If both score the same, the back is taken.
    const scored_piece first = rate(front, segment), last = rate(back, segment);
    return first.score > last.score ? first : last;
}

std::optional<scored_piece> occupied_piece(range segment, range allowed, std::uint64_t wanted,
                                           const piece_rules& rules) {
    const range overlap = range::intersection(segment, allowed);
    // This is measured from the start of the segment, as its present pipes have to read up to
    // there. In a segment from 0 to 1,000 of which 600 to 800 is allowed, the limit is 400 bytes,
    // so all 200 can be taken.
    const std::uint64_t up_to_end = overlap.end() - segment.pos();
    if (overlap.length() < rules.min_divide_len || up_to_end / 2 < rules.min_divide_len) return std::nullopt;
    const std::uint64_t length = std::min({wanted, overlap.length(), up_to_end / 2});
    const range piece(overlap.end() - length, length);
    // The length counts once here and twice in rate(), so a free piece in the same place scores
    // higher.
    return scored_piece{piece,
                        square(piece.pos() - segment.pos()) + square(length) - square(segment.length())};
}

} // namespace wendle
