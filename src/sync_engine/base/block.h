// The chunks of a file: up to 4 MB each, identified by their hashes, uploaded one by one.
#pragma once

#include "plugin_support/ranges/range.h"

#include <cstdint>
#include <string>

namespace halvesta {

struct block_base {
    std::int32_t index = -1;     // within the file
    std::uint64_t offset = 0;    // of the data that the service lacks
    std::string hash;            // 20 bytes
    plugin_support::range range; // within the file; the whole file while unset

    // Compares index and hash, ignoring the position.
    bool operator==(const block_base& other) const { return index == other.index && hash == other.hash; }
};

// A chunk to upload, with all the fields of its request.
struct block_item : block_base {
    std::uint64_t user_id = 0;
    std::string session_id;
    std::string path = "/"; // of the request
    std::string action_id;
    std::uint32_t block_count = 0; // of the whole file, like the content id and the size
    std::string gcid;
    std::uint64_t file_size = 0;
};

} // namespace halvesta
