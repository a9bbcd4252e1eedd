#pragma once

#include "sync_engine/state/tree/file_tree.h"

#include <span>
#include <unordered_map>
#include <unordered_set>

namespace halvesta {

// Knows the folders that somebody is removing file by file, which may take hours. Such a folder is handed
// over as a whole: it may have been moved to another disk, and get a link in its place.
//
// A folder counts while synced paths go from it, with pauses of less than 3 s, and nothing new in it waits to
// be handed over. What has gone beside something new may only have been renamed, and does not count. Frame
// thread only.
class vanishing_folders {
public:
    explicit vanishing_folders(const file_tree& tree) : tree_(tree) {}

    // Adds changes that were noticed together.
    void note(std::span<const path_key> changes);
    // Takes such folders out of the changes, with what was in them or has replaced them, and returns that.
    std::vector<path_key> take_from(std::vector<path_key>& changes);
    void clear() { emptied_.clear(); }

private:
    using key_set = std::unordered_set<path_key, path_key::hash>;

    key_set find_staying(std::span<const path_key> changes) const;
    path_key find_largest(path_key key, const key_set& staying) const;

    const file_tree& tree_;
    // Folders from which something has gone, and the tick at which that was noticed last.
    std::unordered_map<path_key, std::uint64_t, path_key::hash> emptied_;
};

} // namespace halvesta
