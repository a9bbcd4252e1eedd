#pragma once

#include "sync_engine/state/hashing/hash_request.h"
#include "sync_engine/state/paths/sync_folder.h"

#include <functional>
#include <span>

namespace halvesta {

// Blocks until hashed files and folders are on the disk, each with its name: recorded before that, what a
// power cut has left of them would be taken for the user's next edit. One that cannot be flushed becomes
// `unreadable`. Pass many at once, since they share most of the work.
//
// A busy stick takes long for each, so `may_continue` is called before it. If that returns false,
// flush_hashed does so at once, and the results must not be reported.
bool flush_hashed(const sync_folder& folder, std::span<hash_result* const> hashed,
                  const std::function<bool()>& may_continue);

} // namespace halvesta
