#pragma once

#include "download/tasks/range_types.h"

#include <cstdint>
#include <limits>
#include <optional>
#include <string>

namespace ferrant {

// What a server's answer says about the file.
struct file_description {
    static constexpr std::uint64_t max_size = std::numeric_limits<std::int64_t>::max();

    std::uint64_t size = 0; // 0: unknown, or an empty file
    bool has_ranges = false;
    bool is_page = false; // its type is HTML or not given
    bool has_type = false;
    std::string name;
    std::string last_modified;
};

// An answer that tells the size of the file, or brings the whole file.
struct file_answer {
    file_description file;
    // The bytes of the file that the body holds, open-ended if it has no length. Nothing if the requested
    // range lies beyond the file.
    std::optional<range> body;
};

} // namespace ferrant
