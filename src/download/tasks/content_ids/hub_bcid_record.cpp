/*
 * Stores the hub's block digests with their trust level and sorts calculated digests by whether
 * they equal the stored ones.
 */
#include "download/tasks/content_ids/hub_bcid_record.h"

namespace ferrant {

void hub_bcid_record::fill(std::int32_t level, std::span<const content_id> bcids, std::uint32_t block_size) {
    const bool same_blocks = block_size == bcids_.block_size() && bcids.size() == bcids_.size();
    // An empty answer gets past this and leaves the BCIDs alone, so it changes only the level.
    if (!bcids.empty() && !same_blocks) bcids_ = bcids_info(block_size);
    for (std::uint32_t index = 0; index < bcids.size(); ++index) bcids_.add(index, bcids[index]);
    level_ = level;
}

void hub_bcid_record::discard() {
    bcids_.clear();
}

bool hub_bcid_record::has_bcids_for(std::uint64_t file_size, std::uint32_t block_size) const {
    if (!has_bcids() || block_size == 0 || block_size != bcids_.block_size()) return false;
    // Rounds up without overflow: with blocks of 100 bytes, 200 bytes need 2 BCIDs and 201 need 3.
    return file_size == 0 || bcids_.size() == (file_size - 1) / block_size + 1;
}

hub_bcid_record::comparison hub_bcid_record::partition(const bcids_info& calculated) const {
    comparison result{bcids_info(calculated.block_size()), bcids_info(calculated.block_size())};
    for (const auto& [index, bcid] : calculated) {
        const content_id* expected = bcids_.find(index);
        (expected && *expected == bcid ? result.matched : result.mismatched).set(index, bcid);
    }
    return result;
}

} // namespace ferrant
