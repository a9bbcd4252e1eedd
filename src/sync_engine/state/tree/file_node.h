// What the engine knows about one path of the sync folder: a local side and a server side.
#pragma once

#include "sync_engine/base/block.h"

#include <cstdint>
#include <string>
#include <vector>

namespace halvesta {

// The 16 bytes that identify a path, in the tree and in the journal.
using path_key = std::string;

enum class local_state : std::uint8_t {
    none = 0,    // known only from the server, or as the parent of another path
    synced = 1,  // the local file is the committed version
    pending = 2, // added or changed; waits to be hashed, uploaded and committed
    failed = 3,  // its last transfer or commit failed; never stored
    removed = 6, // the removal waits to be committed; the pending details say what was there
};

enum class server_state : std::uint8_t {
    none = 0,
    changed = 4, // added or changed; waits to be downloaded
    downloading = 5,
    removed = 6, // the removal waits to be applied here
};

enum class dir_flag : std::uint8_t { file = 0, directory = 1, unknown = 255 };

// Content ids (gcid, 20 bytes) and action ids (16 bytes) are raw bytes, and empty while there is none.
struct local_record {
    local_state state = local_state::none;
    dir_flag dir = dir_flag::unknown;
    std::int32_t url_index = -1; // see SyncDatabase::url_of_index
    std::int64_t size = -1;
    std::int64_t mtime = -1;
    std::int64_t ctime = -1; // of its creation
    std::string gcid;
    std::vector<block_base> block_list;
    std::string pending_details; // see pending_details.h
    std::string action_id;       // of the change that waits to be committed
};

struct server_record {
    server_state state = server_state::none;
    dir_flag dir = dir_flag::unknown;
    std::int32_t url_index = -1;
    std::int64_t size = -1;
    std::string gcid;
    std::vector<block_base> block_list;
};

struct file_node {
    std::u16string path; // as the service names it: "/docs/a.txt"
    local_record local;
    server_record server;
};

} // namespace halvesta
