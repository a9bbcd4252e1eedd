#pragma once

#include "sync_engine/state/tree/file_node.h"

#include <functional>
#include <map>
#include <optional>
#include <unordered_set>

namespace halvesta {

// The state of every path, by a key that the caller makes: `\docs\a.txt`.
//
// Nearly all paths are synced, and of these only the keys' hashes are kept. The others are kept in order, so
// that a folder's first one is found without a look at what is synced.
class overlay_table {
public:
    // Returns true if the path was in another state. Setting it to unknown removes the path.
    bool set(std::u16string key, file_state state);

    file_state find(std::u16string_view key) const; // unknown if it was never set

    // Returns the state of the first path below a folder, in the order of their UTF-16 units, that is not
    // synced.
    std::optional<file_state> find_unsynced_below(std::u16string_view folder) const;

private:
    static std::size_t hash(std::u16string_view key) { return std::hash<std::u16string_view>()(key); }

    std::unordered_set<std::size_t> synced_; // two paths with one 64-bit hash would merely share an icon
    std::map<std::u16string, file_state, std::less<>> unsynced_;
};

} // namespace halvesta
