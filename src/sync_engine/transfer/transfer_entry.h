#pragma once

#include "interfaces/sync/transfer_item.h"
#include "sync_engine/base/files/file_path.h"

namespace halvesta {

// Adds a transfer to the list, unless its local path has one already. Sets the entry's path, which is cut if
// it is too long.
inline void add_transfer(transfer_list& list, const file_path& local_path, transfer_item entry) {
    const std::u16string& path = local_path.text();
    path.copy(entry.path, std::size(entry.path) - 1);
    list.try_emplace(path, entry);
}

} // namespace halvesta
