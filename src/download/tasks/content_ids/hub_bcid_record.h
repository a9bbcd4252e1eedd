#pragma once

#include "download/tasks/content_ids/bcids_info.h"

#include <cstdint>
#include <span>

namespace ferrant {

// How far a file's content ids can be relied on. The hub may send other numbers too.
enum gcid_level : std::int32_t {
    gcid_from_peers = 1,
    gcid_from_several_servers = 10,
    gcid_from_one_server = 90,
    gcid_confirmed = 100, // by the origin test
};

// The BCIDs that the hub reported for a file, against which the calculated ones are checked. A discarded
// record has none.
class hub_bcid_record {
public:
    struct comparison {
        bcids_info matched;
        bcids_info mismatched; // also the blocks that the hub has no BCID for
    };

    // Takes the BCIDs of the blocks 0, 1, 2, ... Those of an earlier answer stay, unless the new ones differ
    // from them in number or block size: the two answers are then about different files.
    void fill(std::int32_t level, std::span<const content_id> bcids, std::uint32_t block_size);
    // Gives the BCIDs up, because the task does not trust them. The level stays.
    void discard();

    bool has_bcids() const { return !bcids_.empty(); }
    // Returns true if the record has exactly one BCID for each block of a file with these sizes; with an
    // unknown file size (0), if it has any of this block size. Others would fail every block, so callers
    // must ignore them.
    bool has_bcids_for(std::uint64_t file_size, std::uint32_t block_size) const;

    std::int32_t get_gcid_level() const { return level_; }
    void set_gcid_level(std::int32_t level) { level_ = level; }

    // Sorts calculated BCIDs into those that equal the hub's and the others.
    comparison partition(const bcids_info& calculated) const;

private:
    bcids_info bcids_;
    std::int32_t level_ = gcid_from_peers;
};

} // namespace ferrant
