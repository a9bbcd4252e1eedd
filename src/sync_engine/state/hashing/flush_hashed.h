#pragma once

#include "sync_engine/state/hashing/hash_request.h"
#include "sync_engine/state/paths/sync_folder.h"

#include <span>

namespace halvesta {

// Blocks until hashed files and folders are on the disk, each with its name: recorded before that, what a
// power cut has left of them would be taken for the user's next edit. One that cannot be flushed becomes
// `unreadable`. Pass many at once, since they share most of the work.
void flush_hashed(const sync_folder& folder, std::span<hash_result* const> hashed);

} // namespace halvesta
