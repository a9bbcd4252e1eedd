#pragma once

#include "sync_engine/state/paths/path_key.h"

#include <list>
#include <string>
#include <unordered_map>

namespace halvesta {

// A local change that is ready for its commit.
struct pending_change {
    path_key key;
    std::string action_id; // of the node when the change was made
};

// The changes that wait for a commit, in order: one for each path, the latest.
class pending_commits {
public:
    // Appends a change, in place of an older one of its path.
    void add(pending_change change);
    void erase(const path_key& key);
    void clear();
    std::size_t size() const { return changes_.size(); }
    bool empty() const { return changes_.empty(); }

    enum class verdict { take, keep, drop };
    // Calls judge(change) for each change from the front on, and removes those that it takes or drops.
    // Returns after `limit` changes were taken.
    template <class Judge>
    void take(std::size_t limit, Judge judge) {
        for (auto next = changes_.begin(); next != changes_.end() && limit > 0;) {
            const auto change = next++;
            const verdict decided = judge(*change);
            if (decided == verdict::take) --limit;
            if (decided != verdict::keep) erase(path_key(change->key));
        }
    }
    // Puts a change that was taken back in front, unless its path has a newer one.
    void put_back(pending_change change);

private:
    using change_list = std::list<pending_change>;

    change_list changes_;
    std::unordered_map<path_key, change_list::iterator, path_key::hash> by_key_;
};

} // namespace halvesta
