#pragma once

#include "sync_engine/base/files/file_path.h"

#include <cstdint>
#include <vector>

namespace halvesta {

// A kept copy that is not the newest of its path.
struct old_version {
    file_path file;
    file_path newer; // the newest one, which is there
    std::uint64_t size;
};

// Finds the old versions in the folders of these days, the oldest first.
//
// Only "cache.log" says where a copy came from. The user may have edited it, and a power cut torn it. So a
// line counts only if it leads to a plain file in its own day's folder, and what is in doubt is no old
// version.
std::vector<old_version> find_old_versions(const file_path& root, const std::vector<file_path>& days);

} // namespace halvesta
