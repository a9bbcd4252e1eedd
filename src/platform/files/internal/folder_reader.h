// Reading the names in a folder straight from the kernel. For this layer's own sources only.
#pragma once

#include <cstddef>
#include <cstdint>
#include <dirent.h>
#include <string_view>
#include <sys/types.h>
#include <vector>

namespace platform {

// Calls visit(name, type) for every entry but "." and "..", in no order. The name ends with a zero byte and
// lasts only during the call; the type is one of DT_DIR and its kin. False, with errno set, when reading
// failed.
template <class Visit>
bool read_names(int folder, Visit visit) {
    alignas(dirent64) char buffer[64 * 1024];
    for (;;) {
        const ssize_t filled = getdents64(folder, buffer, sizeof buffer);
        if (filled <= 0) return filled == 0;
        for (ssize_t at = 0; at < filled;) {
            const auto* entry = reinterpret_cast<const dirent64*>(buffer + at);
            const std::string_view name = entry->d_name;
            if (name != "." && name != "..") visit(name, entry->d_type);
            at += entry->d_reclen;
        }
    }
}

// The names that the system sees in a folder, in the order of `comes_before`. The others cannot be expressed:
// they hold a backslash, are no valid UTF-8, or differ from an earlier one only in case.
struct visible_names {
    struct entry {
        std::uint64_t start; // the first bytes in lower case, so that sorting seldom needs the whole names
        std::size_t at;      // where the name begins in the text
        std::uint32_t length;
        std::uint8_t type;
    };

    std::vector<char> text; // each name ends with a zero byte
    std::vector<entry> entries;
    bool complete = true; // no name was left out

    std::string_view name(const entry& e) const { return {text.data() + e.at, e.length}; }
};

bool read_visible_names(int folder, visible_names& names);

} // namespace platform
