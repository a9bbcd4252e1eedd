// What is to be hashed, and what comes of it.
#pragma once

#include "sync_engine/base/time_value.h"
#include "sync_engine/state/paths/path_key.h"

#include <string>
#include <vector>

namespace halvesta {

// A file to hash, or a folder, which has no content, as its node describes it.
struct hash_request {
    path_key key;
    std::string tag;     // names the version; only passed on
    std::u16string path; // as the service names it
    std::uint64_t size = 0;
    time_value mtime = 0;
    bool is_folder = false;
};

enum class hash_code : std::int32_t {
    hashed = 0,
    no_memory = 2,
    unreadable = 3, // missing, or it cannot be read or flushed
    locked = 4,     // access is denied, or another program keeps it from being read
    cancelled = 6,  // never reported
    changed = 7,    // it is no longer the version that was asked for
};

struct hash_result {
    hash_code code = hash_code::hashed;
    hash_request request;
    std::string content_id;                // if it is hashed
    std::vector<std::string> group_hashes; // of its chunks, in file order
    bool is_open = false;                  // a program had it open for writing before it was read
};

} // namespace halvesta
