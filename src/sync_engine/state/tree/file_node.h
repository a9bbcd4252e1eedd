// What the engine knows about one path of the sync folder: a local side and a server side.
#pragma once

#include "interfaces/sync/icon_pipe.h"
#include "sync_engine/base/block.h"
#include "sync_engine/base/files/file_util.h"
#include "sync_engine/state/paths/path_key.h"
#include "sync_engine/state/tree/pending_details.h"

#include <utility>
#include <vector>

namespace halvesta {

enum class local_state : std::uint8_t {
    none = 0,    // known only from the server, or as the parent of another path
    synced = 1,  // the local file is the committed version
    pending = 2, // added or changed; waits to be hashed, uploaded and committed
    failed = 3,  // pending too, but its last attempt failed; never stored
    removed = 6, // the removal waits to be committed
};

enum class server_state : std::uint8_t {
    none = 0,
    changed = 4, // added or changed; waits to be downloaded
    removed = 6, // the removal waits to be applied here
};

// The content id of folders and empty files.
inline const std::string no_content_id(20, '\xFF');

// Content ids (gcid, 20 bytes) and action ids (16 bytes) are raw bytes, and empty while there is none.
struct local_record {
    local_state state = local_state::none;
    dir_flag dir = dir_flag::unknown;
    std::int32_t url_index = -1; // see SyncDatabase::url_of_index
    std::int64_t size = -1;
    std::int64_t mtime = -1;
    std::int64_t ctime = -1; // of its creation, or at most 0 if that is unknown
    std::string gcid;
    std::vector<block_base> block_list;
    std::string action_id;                  // of the change that waits to be committed
    std::optional<pending_details> details; // exists as long as a change waits
    // The contents with which a pending file is no edit, while its own is not known yet: its size is still
    // the same as when it was synced, or it may have been installed right before a crash. Never stored.
    std::vector<std::string> unedited_gcids;
    // A program had the file open for writing when it was hashed. What it writes later through a memory map
    // may give the file no new time. Never stored.
    bool was_open = false;
    // A pending change that has replaced one that was under way to the service. Never stored.
    bool has_overtaken = false;
    // The tick at which a pending change was sent on its way, to be hashed, uploaded and committed, or 0 if
    // it is not under way. Never stored.
    std::uint32_t under_way_since = 0;

    // A change or a removal waits to be committed.
    bool is_waiting() const { return is_pending() || state == local_state::removed; }
    bool is_pending() const { return state == local_state::pending || state == local_state::failed; }
    // The service's news of the path wait for its content. One that cannot be read counts as edited.
    bool is_in_doubt() const { return may_be_synced() && state == local_state::pending; }
    bool may_be_synced() const { return !unedited_gcids.empty(); }
    // Returns true if the file is as it was recorded, as far as its size and times tell. A program that saves
    // by replacing it may give the new file the old one's size and last-write time, but not its birth time.
    bool describes(const file_util::file_info& file) const {
        const bool is_another = ctime > 0 && file.birth_time > 0 && ctime != file.birth_time;
        return std::cmp_equal(size, file.size) && mtime == file.last_modified && !is_another;
    }
};

struct server_record {
    server_state state = server_state::none;
    dir_flag dir = dir_flag::unknown;
    std::int32_t url_index = -1;
    std::int64_t size = -1;
    std::string gcid;
    std::vector<block_base> block_list;
    bool is_refused = false; // the system has not let this removal be applied here. Never stored.
};

struct file_node {
    path_key key;
    std::u16string path; // as the service names it: "/docs/a.txt"
    local_record local;
    server_record server;

    // Returns what the path is here or, after its removal, what it was on the service.
    bool is_dir() const {
        if (local.state != local_state::removed) return local.dir == dir_flag::directory;
        return local.details->dir == dir_flag::directory;
    }
    // Returns true for a waiting change that needs an upload: a file that is neither empty nor removed.
    bool has_content() const { return local.is_pending() && !is_dir() && local.size > 0; }
    // Returns true if neither side knows anything: the node is only the parent of others.
    bool is_empty() const { return local.state == local_state::none && server.state == server_state::none; }
};

using icon_pipe::file_state;

inline file_state overlay_state(const file_node& node) {
    if (node.local.state == local_state::failed) return file_state::failed;
    return node.local.is_waiting() || node.server.state != server_state::none ? file_state::syncing
                                                                              : file_state::synced;
}

} // namespace halvesta
