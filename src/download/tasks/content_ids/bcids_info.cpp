/*
 * Converts between byte positions and block numbers and keeps the digests in a map sorted by block
 * number. The sorting carries the rest: erase_overlapping walks forward from the first touched
 * block, and serialize joins the digests in file order, which calc_gcid then hashes.
 */
#include "download/tasks/content_ids/bcids_info.h"

#include "plugin_support/base/assertion.h"

namespace ferrant {

std::uint32_t bcids_info::block_index(std::uint64_t position) const {
    vorhelm_assert(block_size_ != 0);
    return static_cast<std::uint32_t>(position / block_size_);
}

range bcids_info::block_range(std::uint32_t index, std::uint64_t file_size) const {
    const range block(std::uint64_t{index} * block_size_, block_size_);
    if (file_size == 0) return block;
    // With blocks of 100 bytes and a file of 250, block 2 becomes 200 to 250 and block 3 the empty
    // range at 300.
    return range::between(block.pos(), std::clamp(file_size, block.pos(), block.end()));
}

const content_id* bcids_info::find(std::uint32_t index) const {
    const auto found = entries_.find(index);
    return found != entries_.end() ? &found->second : nullptr;
}

void bcids_info::erase_overlapping(const range_queue& ranges) {
    // Without entries the block size may still be 0, on which block_index asserts.
    if (empty()) return;
    for (const range& r : ranges.ranges()) {
        if (r.length() == 0) continue;
        auto entry = entries_.lower_bound(block_index(r.pos()));
        while (entry != entries_.end() && block_range(entry->first, 0).pos() < r.end())
            entry = entries_.erase(entry);
    }
}

std::vector<std::uint8_t> bcids_info::serialize() const {
    std::vector<std::uint8_t> bytes;
    bytes.reserve(size() * sizeof(content_id));
    for (const auto& [index, bcid] : entries_) bytes.insert(bytes.end(), bcid.begin(), bcid.end());
    return bytes;
}

content_id calc_gcid(const bcids_info& bcids) {
    const std::vector<std::uint8_t> bytes = bcids.serialize();
    return sha1_buffer(bytes.data(), bytes.size());
}

} // namespace ferrant
