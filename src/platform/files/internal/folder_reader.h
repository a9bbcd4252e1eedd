// Reading a folder's names directly from the kernel. Private to the platform layer.
#pragma once

#include <cstddef>
#include <cstdint>
#include <dirent.h>
#include <string_view>
#include <sys/types.h>
#include <vector>

namespace platform {

// Calls visit(name, type) for every entry except "." and "..", in no particular order. The name is
// NUL-terminated and valid only during the call; the type is a DT_ constant. Returns false with errno set if
// reading fails.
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

// The names that the system sees in a folder, in the order of `comes_before`. The others cannot be
// represented: they contain a backslash or invalid UTF-8, or differ from an earlier one only in case.
struct visible_names {
    struct entry {
        // A sort key: the first bytes in lower case, so that whole names are seldom compared.
        std::uint64_t start;
        std::size_t at; // the name's offset in `text`
        std::uint32_t length;
        std::uint8_t type;
    };

    std::vector<char> text; // each name is NUL-terminated
    std::vector<entry> entries;
    bool complete = true; // true if no name was omitted

    std::string_view name(const entry& e) const { return {text.data() + e.at, e.length}; }
};

bool read_visible_names(int folder, visible_names& names);

} // namespace platform
