#pragma once

#include "sync_engine/state/changes/change_record.h"
#include "sync_engine/state/changes/disk_view.h"

#include <unordered_map>

namespace halvesta {

// Decides which changes have to wait because a program keeps writing the file, and keeps their records.
//
// A file that was cut short, and that a program has open since, is being written anew, as by a compiler or a
// backup. A part of it is of no use to others, and beside an empty file they would keep the old one. So it
// waits until it is closed, but no longer than a minute. A file that is gone never waits. Frame thread only.
class busy_files {
public:
    explicit busy_files(const sync_folder& folder) : folder_(folder) {}

    // Returns true, and keeps the record, if the change that it leads to has to wait. Otherwise the record
    // gets what was kept for its path. The node may be null.
    bool must_wait(change_record& record, const path_key& key, const file_node* node,
                   const disk_view::sight& now);

    // Returns what is kept, to be examined again.
    std::vector<change_record> records() const;
    std::size_t count() const { return files_.size(); }

private:
    struct busy_file {
        change_record record;
        std::uint64_t cut_since = 0; // the tick at which it was found cut short, or 0
    };

    bool is_rewritten(const file_node& node, std::uint64_t since) const;

    const sync_folder& folder_;
    std::unordered_map<path_key, busy_file, path_key::hash> files_;
};

} // namespace halvesta
