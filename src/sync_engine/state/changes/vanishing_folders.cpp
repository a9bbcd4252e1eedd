/*
 * Picks the removals that belong to folders being emptied step by step out of a list of changes.
 * Each noticed batch stamps the parents of what has gone. Later, stale stamps are dropped, and
 * each stamped folder that need not stay is widened to its topmost ancestor that need not stay
 * either. Changes are sorted by that same ancestor, so a subtree goes as one.
 */
#include "sync_engine/state/changes/vanishing_folders.h"

#include "platform/threads/clock.h"

#include <algorithm>

namespace halvesta {
namespace {

constexpr std::uint64_t longest_pause = 3000; // between two removals, in milliseconds

} // namespace

void vanishing_folders::note(std::span<const path_key> changes) {
    // One path that is not a removal, or has no old_gcid, rules out the whole batch.
    const bool is_removal = std::ranges::all_of(changes, [&](const path_key& key) {
        const file_node* const node = tree_.find(key);
        return node && node->local.state == local_state::removed && !node->local.details->old_gcid.empty();
    });
    if (!is_removal) return;
    for (const path_key& key : changes) emptied_[tree_.parent_of(*tree_.find(key))->key] = platform::tick64();
}

std::vector<path_key> vanishing_folders::take_from(std::vector<path_key>& changes) {
    std::erase_if(emptied_,
                  [](const auto& folder) { return platform::tick64() - folder.second >= longest_pause; });
    if (emptied_.empty()) return {};
    const key_set staying = find_staying(changes);
    key_set vanishing;
    for (const auto& [key, tick] : emptied_)
        if (!staying.contains(key)) vanishing.insert(find_largest(key, staying));
    // Stable, so that what was below a removed folder still comes before it in both lists.
    const auto taken = std::ranges::stable_partition(
        changes, [&](const path_key& key) { return !vanishing.contains(find_largest(key, staying)); });
    std::vector<path_key> removals(taken.begin(), taken.end());
    changes.erase(taken.begin(), taken.end());
    return removals;
}

// Returns the root and all folders in which something is new.
vanishing_folders::key_set vanishing_folders::find_staying(std::span<const path_key> changes) const {
    key_set staying{tree_.root().key};
    for (const path_key& key : changes) {
        const file_node* node = tree_.find(key);
        if (!node || !node->local.is_pending()) continue;
        // Climbing ends at an ancestor already in the set, since its own ancestors are there too;
        // the root ends it at the latest.
        do node = tree_.parent_of(*node);
        while (staying.insert(node->key).second);
    }
    return staying;
}

// Returns the largest folder around the path that does not stay, or the path itself.
path_key vanishing_folders::find_largest(path_key key, const key_set& staying) const {
    // With only the root staying, a/b/c gives a; if a stays as well, it gives a/b.
    const file_node* node = tree_.find(key);
    for (; node && !staying.contains(node->key); node = tree_.parent_of(*node)) key = node->key;
    return key;
}

} // namespace halvesta
