#include "sync_engine/session/sync/pending_commits.h"

namespace halvesta {

void pending_commits::add(pending_change change) {
    erase(change.key);
    by_key_[change.key] = changes_.insert(changes_.end(), std::move(change));
}

void pending_commits::put_back(pending_change change) {
    if (by_key_.contains(change.key)) return;
    const path_key key = change.key;
    by_key_[key] = changes_.insert(changes_.begin(), std::move(change));
}

void pending_commits::erase(const path_key& key) {
    const auto found = by_key_.find(key);
    if (found == by_key_.end()) return;
    changes_.erase(found->second);
    by_key_.erase(found);
}

void pending_commits::clear() {
    changes_.clear();
    by_key_.clear();
}

} // namespace halvesta
