/*
 * Tracks held ranges twice, as a merged set that split queries and as a list of the original
 * blocks, so both must change together. Received pieces are copied into a buffer that starts at
 * the block's position.
 */
#include "download/tasks/data_file/data_receivers.h"

#include "plugin_support/base/assertion.h"

#include <cstring>

namespace ferrant {

void mixed_data_receiver::split(range r, range_queue& direct, range_queue& held) const {
    held_.gaps_in(r, direct);
    held_.intersect_range_to(r, held);
}

void mixed_data_receiver::hold_range(range r) {
    held_.add_range(r);
    held_list_.push_back(r);
}

void mixed_data_receiver::release_range(range r) {
    held_.remove_range(r);
    // Only an entry equal to r leaves the list, so release a range exactly as it was held.
    if (const auto found = std::ranges::find(held_list_, r); found != held_list_.end())
        held_list_.erase(found);
}

void mixed_data_receiver::release_all() {
    held_.clear();
    held_list_.clear();
}

simple_data_receiver::simple_data_receiver(range block, std::string_view url)
    : block_(block), url_(url), buffer_(std::make_unique_for_overwrite<char[]>(block.length())) {}

void simple_data_receiver::receive(const file_piece& piece) {
    vorhelm_assert(block_.is_contain(piece.where));
    // For a block at 1000, a piece at 1200 lands at offset 200.
    std::memcpy(buffer_.get() + (piece.where.pos() - block_.pos()), piece.data, piece.where.length());
    received_.add_range(piece.where);
}

} // namespace ferrant
