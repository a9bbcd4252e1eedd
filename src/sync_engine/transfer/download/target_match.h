// How the local file or folder at a path compares with the service's version.
#pragma once

#include "sync_engine/state/changes/disk_view.h"
#include "sync_engine/state/tree/file_node.h"

#include <utility>

namespace halvesta {

// Returns true if the disk shows the file that the node's local side describes.
inline bool is_known_version(const file_node& node, const disk_view::sight& now) {
    const local_record& local = node.local;
    return (local.state == local_state::synced || local.is_pending()) && local.dir == dir_flag::file &&
           now.what == presence::file && local.describes(now.info);
}

enum class target_match {
    same,
    different,     // or nothing is there
    unhashed,      // it may be the same, but its content is not known yet
    unknown_edit,  // likewise, and the node does not know of it
    out_of_bounds, // the path is not synced, or cannot be examined
};

inline target_match match_target(const file_node& node, const disk_view::sight& now) {
    const server_record& server = node.server;
    if (now.what != presence::missing && now.what != presence::file && now.what != presence::folder)
        return target_match::out_of_bounds;
    if (server.dir == dir_flag::directory)
        return now.what == presence::folder ? target_match::same : target_match::different;
    if (now.what != presence::file || !std::cmp_equal(server.size, now.info.size))
        return target_match::different;
    if (server.size == 0) return target_match::same;
    if (!is_known_version(node, now)) return target_match::unknown_edit;
    // A file that cannot be read is in another state, and may never be hashed.
    if (node.local.gcid.empty() && node.local.state == local_state::pending) return target_match::unhashed;
    return node.local.gcid == server.gcid ? target_match::same : target_match::different;
}

} // namespace halvesta
