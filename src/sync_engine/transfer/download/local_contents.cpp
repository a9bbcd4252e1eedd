/*
 * Finds a file on the disk that should hold a given content. `find` prefers a file of the tree and
 * falls back on a kept copy, while `next_kept` hands out kept copies only. The first `find` walks
 * the whole tree; after that, `add` brings in later files. An index entry is only a hint, checked
 * against tree and disk at lookup and dropped once it fails.
 */
#include "sync_engine/transfer/download/local_contents.h"

#include "sync_engine/transfer/download/target_match.h"

namespace halvesta {
namespace {

std::size_t hash_of(const std::string& gcid) {
    return std::hash<std::string>()(gcid);
}

} // namespace

void local_contents::add(const file_node& node) {
    const local_record& local = node.local;
    if (is_built_ && local.dir == dir_flag::file && local.size > 0 && !local.gcid.empty())
        paths_.emplace(std::pair(hash_of(local.gcid), node.server.state != server_state::removed), node.key);
}

file_path local_contents::find(const std::string& gcid) {
    // The flag must be set before `build` runs, because `add` ignores files while it is false.
    if (!std::exchange(is_built_, true)) build();
    const file_path synced = find_synced(gcid);
    if (!synced.empty()) return synced;
    const std::list<kept_copy>& kept = find_kept(gcid);
    return kept.empty() ? file_path() : kept.front().path;
}

local_contents::kept_copy* local_contents::next_kept(const std::string& gcid) {
    std::list<kept_copy>& kept = find_kept(gcid);
    if (kept.empty()) return nullptr;
    // Turns the list: copies A, B, C are handed out as A, B, C, A. Splicing relinks the element in
    // place, so the pointer holds until that copy is dropped.
    kept.splice(kept.end(), kept, kept.begin());
    return &kept.back();
}

void local_contents::clear() {
    is_built_ = false;
    paths_ = {};
    kept_ = {};
    rejected_ = {};
}

void local_contents::build() {
    for (const path_key& key : tree_.collect_subtree(*tree_.find(make_path_key(u"/")))) add(*tree_.find(key));
}

file_path local_contents::find_synced(const std::string& gcid) {
    const std::size_t hash = hash_of(gcid);
    // The step erases each entry that fails a check; the one returned stays for the next call.
    for (auto found = paths_.lower_bound({hash, false}); found != paths_.end() && found->first.first == hash;
         found = paths_.erase(found)) {
        const file_node* const node = tree_.find(found->second);
        if (!node || node->local.gcid != gcid) continue;
        if (!is_known_version(*node, disk_view(folder_).look(node->path))) continue;
        const file_path file = folder_.make_local_path(node->path);
        if (!is_rejected(gcid, file)) return file;
    }
    return {};
}

// Returns the known copies, the first of which is there. They are looked for again when all have gone.
std::list<local_contents::kept_copy>& local_contents::find_kept(const std::string& gcid) {
    std::list<kept_copy>& kept = kept_[gcid];
    while (!kept.empty() &&
           (is_rejected(gcid, kept.front().path) || !file_util::path_exists(kept.front().path)))
        kept.pop_front();
    if (kept.empty())
        for (file_path& copy : cache_.copies_of(gcid))
            if (!is_rejected(gcid, copy)) kept.push_back({std::move(copy), {}});
    return kept;
}

} // namespace halvesta
