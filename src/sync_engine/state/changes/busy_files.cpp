/*
 * Holds back a file's change while a program rewrites the file or an earlier change of it is under
 * way. Each call of must_wait takes the path's entry out of the map, merges it into the new record
 * and decides afresh, and only a wait puts it back. Until then, records() gives out copies and
 * leaves the entries in place.
 */
#include "sync_engine/state/changes/busy_files.h"

#include "platform/files/file.h"
#include "platform/threads/clock.h"

namespace halvesta {
namespace {

// In milliseconds.
constexpr std::uint64_t longest_rewrite = 60'000;
constexpr std::uint32_t longest_commit = 20'000; // without its upload

constexpr std::uint32_t slowest_upload = 16; // in bytes per millisecond

// Returns true if the node has a change that is not to be stopped.
bool is_under_way(const file_node& node) {
    const local_record& local = node.local;
    if (local.state != local_state::pending || !local.has_overtaken || !is_small(node)) return false;
    // At 16 bytes per millisecond, 1,600,000 bytes add 100 s to the 20 s.
    const auto longest_upload = static_cast<std::uint32_t>(local.size) / slowest_upload;
    return local.under_way_since != 0 &&
           platform::tick() - local.under_way_since < longest_commit + longest_upload;
}

} // namespace

bool busy_files::must_wait(change_record& record, const path_key& key, const file_node* node,
                           const disk_view::sight& now) {
    busy_file file;
    if (const auto kept = files_.find(key); kept != files_.end()) {
        file = std::move(kept->second);
        files_.erase(kept);
        // One notice of a write is enough to keep is_written, while is_scanned survives only if
        // both records have it.
        record.is_written |= file.record.is_written;
        record.is_scanned &= file.record.is_scanned;
    }
    if (!node || now.what != presence::file) return false;

    // The tick is set once and kept across waits, so later calls do not restart the minute.
    if (file.cut_since == 0 && std::cmp_less(now.info.size, node->local.size))
        file.cut_since = platform::tick64();
    const bool waits = file.cut_since == 0 ? is_under_way(*node) : is_rewritten(*node, file.cut_since);
    if (!waits) return false;
    file.record = record;
    files_.emplace(key, std::move(file));
    return true;
}

bool busy_files::is_rewritten(const file_node& node, std::uint64_t since) const {
    return platform::tick64() - since < longest_rewrite &&
           platform::is_open_for_writing(folder_.without_links(node.path));
}

std::vector<change_record> busy_files::records() const {
    std::vector<change_record> kept;
    for (const auto& [key, file] : files_) kept.push_back(file.record);
    return kept;
}

} // namespace halvesta
