// What the journal's writers take. Keys, content ids and action ids are raw bytes; paths are server paths in
// UTF-8.
#pragma once

#include "sync_engine/state/tree/file_node.h"

namespace halvesta {

struct local_row {
    std::string server_path;
    path_key key;
    std::string action_id;
    std::string pending_details;
    std::int64_t size = 0;
    dir_flag dir = dir_flag::file;
    std::int64_t mtime = 0;
    std::int64_t ctime = 0;
    std::uint8_t url_index = 0;
};

struct hash_row {
    path_key key;
    std::string gcid;
    std::vector<block_base> block_list;
};

struct pending_details_row {
    path_key key;
    std::string pending_details;
};

struct removed_row {
    path_key key;
    std::string action_id;
    std::string pending_details;
};

struct server_row {
    std::string server_path;
    path_key key;
    std::string gcid;
    std::int64_t size = 0;
    dir_flag dir = dir_flag::file;
    std::uint8_t url_index = 0;
};

struct server_removed_row {
    path_key key;
    std::string gcid;
    dir_flag dir = dir_flag::file;
};

} // namespace halvesta
