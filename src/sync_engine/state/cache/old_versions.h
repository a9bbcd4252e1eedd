#pragma once

#include "sync_engine/state/paths/sync_folder.h"

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

namespace halvesta {

// Returns the folder of a content id within that of a day.
std::string cache_subfolder(std::string_view id);

// A kept copy that is not the newest of its path.
struct old_version {
    file_path file;
    file_path newer; // the newest one, which is there
    std::uint64_t size;
};

// Finds the old versions in the folders of these days, the oldest first, until they have this size together.
//
// Only "cache.log" says where a copy came from. The user may have edited it, and a power cut torn it. So a
// line counts only if it leads to a plain file where such a copy belongs, and what is in doubt is no old
// version.
std::vector<old_version> find_old_versions(const sync_folder& folder, const std::vector<file_path>& days,
                                           std::uint64_t bytes);

} // namespace halvesta
