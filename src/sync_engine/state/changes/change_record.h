#pragma once

#include "sync_engine/base/files/file_util.h"
#include "sync_engine/state/tree/file_node.h"

namespace halvesta {

// A path that may have changed. It only says where to look: the disk decides when the record is classified.
// So neither the order nor the age of records matters.
struct change_record {
    std::u16string path; // as the service names it
    // Its content was certainly written, or it was renamed from another synced name. Then a file has changed
    // even if its size and times are those of its node.
    bool is_written = false;
    bool is_scanned = false; // found by a scan, not by a notice
};

// Returns true if something stood at the path when it was looked at last.
inline bool was_present(const file_node& node) {
    return node.local.state != local_state::none && node.local.state != local_state::removed;
}

// Returns true if what stands at the record's path is a local change of its node.
inline bool is_change(const change_record& record, const file_node& node, const file_util::file_info& found) {
    const local_record& known = node.local;
    const bool counts = known.state == local_state::synced || (record.is_scanned && known.is_pending());
    if (!counts || (known.dir == dir_flag::directory) != found.is_directory) return true;
    if (found.is_directory) return false;
    const bool may_be_written = record.is_written || (known.was_open && !record.is_scanned);
    return (may_be_written && found.size > 0) || !known.describes(found);
}

} // namespace halvesta
