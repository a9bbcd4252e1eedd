#include "sync_engine/state/icons/overlay_table.h"

namespace halvesta {

bool overlay_table::set(std::u16string key, file_state state) {
    if (find(key) == state) return false;
    synced_.erase(hash(key));
    unsynced_.erase(key);
    if (state == file_state::synced)
        synced_.insert(hash(key));
    else if (state != file_state::unknown)
        unsynced_.emplace(std::move(key), state);
    return true;
}

file_state overlay_table::find(std::u16string_view key) const {
    const auto unsynced = unsynced_.find(key);
    if (unsynced != unsynced_.end()) return unsynced->second;
    return synced_.contains(hash(key)) ? file_state::synced : file_state::unknown;
}

std::optional<file_state> overlay_table::find_unsynced_below(std::u16string_view folder) const {
    const std::u16string start = std::u16string(folder) + u'\\';
    const auto first = unsynced_.lower_bound(start);
    if (first == unsynced_.end() || !first->first.starts_with(start)) return std::nullopt;
    return first->second;
}

} // namespace halvesta
