// What a hub knows of one file, on a disk: for programs that a test starts.
#pragma once

#include "download/hub_protocol/hub_info.h"

namespace ferrant {

// Stores the size, the ids and the BCIDs, their level, and the URLs of the mirrors.
void write_hub_file(const std::string& native_path, const hub_info& info,
                    const std::vector<std::string>& mirrors);
// Returns the stored answer. Frame thread only.
hub_info read_hub_file(const std::string& native_path);

} // namespace ferrant
