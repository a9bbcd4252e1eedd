#pragma once

#include "sync_engine/state/tree/file_node.h"

#include <functional>
#include <map>
#include <unordered_map>

namespace halvesta {

// The state of every path, as the service names it. Case does not count.
//
// Nearly all paths are synced, and of these only hashes are kept. The others are kept in order, so that a
// folder's first one is found without a look at what is synced.
class overlay_table {
public:
    // Returns true if the path was in another state. Setting it to unknown removes the path.
    bool set(std::u16string_view path, file_state state);

    file_state find(std::u16string_view path) const; // unknown if it was never set

    // Returns the state of the first path below a folder, in the order of their UTF-16 units, that is not
    // synced.
    std::optional<file_state> find_unsynced_below(std::u16string_view folder) const;

    // Returns the path in the case in which it was set: the disk may have two that differ only in that.
    std::u16string spell(std::u16string path) const;

private:
    struct unsynced {
        file_state state;
        std::uint64_t capitals;
    };

    const std::uint64_t* find_capitals(const std::u16string& key) const;

    // By the path in lower case with `\` between its names, or its hash: two paths with one 64-bit hash would
    // merely share an icon. The capitals are those among the first 64 characters of the last name, a bit for
    // each.
    std::unordered_map<std::size_t, std::uint64_t> synced_;
    std::map<std::u16string, unsynced, std::less<>> unsynced_;
};

} // namespace halvesta
