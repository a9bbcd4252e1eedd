#pragma once

#include "download/tasks/content_ids/content_id.h"

#include <cstdint>
#include <map>
#include <vector>

namespace ferrant {

// The BCIDs of some blocks of a file, at most one for each, together with the file's block size. Iterating
// gives (block index, BCID) in ascending order.
class bcids_info {
public:
    explicit bcids_info(std::uint32_t block_size = 0) : block_size_(block_size) {}
    bool operator==(const bcids_info&) const = default;

    std::uint32_t block_size() const { return block_size_; } // 0 until it is set
    void set_block_size(std::uint32_t size) { block_size_ = size; }
    // Returns the index of the block that holds this byte. The block size must be set.
    std::uint32_t block_index(std::uint64_t position) const;
    // Returns the bytes of a block, cut to the file size unless that is 0: empty for a block behind the end.
    range block_range(std::uint32_t index, std::uint64_t file_size) const;

    // Returns the block's BCID, or null.
    const content_id* find(std::uint32_t index) const;
    void set(std::uint32_t index, const content_id& bcid) { entries_.insert_or_assign(index, bcid); }
    // Like `set`, but a BCID that the block has already stays.
    void add(std::uint32_t index, const content_id& bcid) { entries_.try_emplace(index, bcid); }
    void erase(std::uint32_t index) { entries_.erase(index); }
    // Erases the BCID of every block that one of the ranges touches.
    void erase_overlapping(const range_queue& ranges);
    void clear() { entries_.clear(); } // the block size stays

    std::size_t size() const { return entries_.size(); }
    bool empty() const { return entries_.empty(); }
    auto begin() const { return entries_.begin(); }
    auto end() const { return entries_.end(); }

    // Returns the BCIDs one after another, in ascending block order.
    std::vector<std::uint8_t> serialize() const;

private:
    std::map<std::uint32_t, content_id> entries_;
    std::uint32_t block_size_;
};

// Returns the GCID of these BCIDs. Does not check that every block has one.
content_id calc_gcid(const bcids_info& bcids);

} // namespace ferrant
