#pragma once

#include "sync_engine/state/cache/cache_file_mgr.h"
#include "sync_engine/state/tree/file_tree.h"

#include <list>
#include <map>
#include <set>

namespace halvesta {

// Finds contents that are in the sync folder under another path, or among the kept copies, so that they need
// no download. Frame thread only.
class local_contents {
public:
    local_contents(const file_tree& tree, const sync_folder& folder, cache_file_mgr& cache)
        : tree_(tree), folder_(folder), cache_(cache) {}

    // Adds a file whose content is known now.
    void add(const file_node& node);
    // Returns a file that should have this content, or an empty path. Its content must be verified.
    file_path find(const std::string& gcid);

    struct kept_copy {
        file_path path;
        path_key mover; // the last item that was to move it
    };
    // Returns a kept copy that should have this content, or null. Each call returns the next one, so that
    // several items can move one each.
    kept_copy* next_kept(const std::string& gcid);

    // Never returns this file for this content again, until `clear`.
    void reject(const std::string& gcid, const file_path& file) { rejected_.emplace(gcid, file.text()); }
    bool is_rejected(const std::string& gcid, const file_path& file) const {
        return rejected_.contains({gcid, file.text()});
    }
    // Forgets everything. The next search looks through the tree again.
    void clear();

private:
    void build();
    file_path find_synced(const std::string& gcid);
    std::list<kept_copy>& find_kept(const std::string& gcid);

    const file_tree& tree_;
    const sync_folder& folder_;
    cache_file_mgr& cache_;
    bool is_built_ = false;
    // By the hash of the content id. What it says may be outdated, and is checked before use. Of several
    // files with a content, those come first whose removal is still to be applied: they will be kept copies.
    std::multimap<std::pair<std::size_t, bool>, path_key> paths_;
    std::unordered_map<std::string, std::list<kept_copy>> kept_; // likewise, by content id
    std::set<std::pair<std::string, std::u16string>> rejected_;
};

} // namespace halvesta
