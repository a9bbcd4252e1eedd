#pragma once

#include "sync_engine/state/changes/change_record.h"
#include "sync_engine/state/changes/disk_view.h"
#include "sync_engine/state/stores/block_list.h"

#include <unordered_map>
#include <utility>

namespace halvesta {

// Returns true for a file that may be uploaded again and again. Others fetch all of it for each new line.
inline bool is_small(const file_node& node) {
    return node.has_content() && std::cmp_less_equal(node.local.size, file_chunk_size);
}

// Decides which changes have to wait because a program keeps writing the file, and keeps their records:
//
//   the file                          waits until                      but no longer than
//   was cut short, and is open since  it is closed                     a minute
//   is small, and has a change under  that is committed or given up    20 s after that was handed over,
//     way that has stopped another                                       and what a slow upload takes
//
// The first is being written anew, by a compiler or a backup, and a part of it is of no use to others. The
// second may be a log, which would never arrive if each line stopped the upload of those before it. Its first
// change is stopped all the same, since most files are complete with the next one. A file that is gone never
// waits. Frame thread only.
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
