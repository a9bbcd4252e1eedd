#pragma once

#include <cstdint>
#include <string>

namespace ferrant {

// What a server's answer says about the file.
struct file_description {
    std::uint64_t size = 0; // 0: unknown, or an empty file
    bool has_ranges = false;
    bool is_page = false; // its type is HTML or not given
    std::string name;
    std::string last_modified;
};

} // namespace ferrant
