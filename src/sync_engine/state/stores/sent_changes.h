#pragma once

#include "sync_engine/state/paths/path_key.h"
#include "sync_engine/state/tree/pending_details.h"

#include <set>
#include <utility>

namespace halvesta {

// Local changes that were sent to the service: the path of each, and what the service holds there if it has
// carried the change out. A file that was saved twice may have two. What it has refused is not among them.
//
// They count only while the journal has the root version that they were sent with. The service refuses them
// at any other, and whatever has led to a newer one is recorded.
using sent_changes = std::set<std::pair<path_key, pending_details>>;

// The text has the root version, and then an item for each change.
std::string sent_changes_to_text(const sent_changes& changes, std::int32_t root_version);
// Returns none if they were sent with another root version. Leaves out damaged items.
sent_changes sent_changes_from_text(std::string_view text, std::int32_t root_version);

} // namespace halvesta
