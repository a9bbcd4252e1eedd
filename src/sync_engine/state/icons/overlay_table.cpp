/*
 * Stores path states under a lower-case key. Synced paths go into synced_ by the hash of the key,
 * others into unsynced_ by the key itself, and set moves a path between the two so that it is in
 * one at most. Next to each state lie the capitals of the path's last name, from which spell
 * rebuilds the case name by name.
 */
#include "sync_engine/state/icons/overlay_table.h"

#include "platform/text/text.h"
#include "plugin_support/base/assertion.h"
#include "sync_engine/state/paths/server_path.h"

namespace halvesta {
namespace {

// One bit per character of a 64-bit number; a shift by 64 or more would be undefined.
constexpr std::size_t max_capitals = 64;

std::u16string make_key(std::u16string_view path) {
    std::u16string key(path);
    for (char16_t& c : key) c = c == u'/' ? u'\\' : platform::to_lower(c);
    return key;
}

std::size_t hash(std::u16string_view key) {
    return std::hash<std::u16string_view>()(key);
}

// Bit i stands for character i: `ReadMe` has capitals at 0 and 4, which gives 1 + 16 = 17.
std::uint64_t capitals_of(std::u16string_view name) {
    std::uint64_t capitals = 0;
    for (std::size_t i = 0; i < std::min(name.size(), max_capitals); ++i)
        capitals |= std::uint64_t{name[i] != platform::to_lower(name[i])} << i;
    return capitals;
}

} // namespace

bool overlay_table::set(std::u16string_view path, file_state state) {
    debug_assert(path.starts_with(u'/'));
    if (find(path) == state) return false;
    std::u16string key = make_key(path);
    // Both maps are cleared first, since the path may change sides, and emplace would leave an
    // existing entry as it is.
    synced_.erase(hash(key));
    unsynced_.erase(key);
    const std::uint64_t capitals = capitals_of(last_name(path));
    if (state == file_state::synced)
        synced_.emplace(hash(key), capitals);
    else if (state != file_state::unknown)
        unsynced_.emplace(std::move(key), unsynced{state, capitals});
    return true;
}

file_state overlay_table::find(std::u16string_view path) const {
    const std::u16string key = make_key(path);
    const auto unsynced = unsynced_.find(key);
    if (unsynced != unsynced_.end()) return unsynced->second.state;
    return synced_.contains(hash(key)) ? file_state::synced : file_state::unknown;
}

std::optional<file_state> overlay_table::find_unsynced_below(std::u16string_view folder) const {
    // With the separator, the search for `\docs` starts at `\docs\` and matches neither the folder
    // itself nor `\docs2`.
    const std::u16string start = make_key(folder) + u'\\';
    const auto first = unsynced_.lower_bound(start);
    // lower_bound may land on a path of a later folder, hence the test of the prefix.
    if (first == unsynced_.end() || !first->first.starts_with(start)) return std::nullopt;
    return first->second.state;
}

std::u16string overlay_table::spell(std::u16string path) const {
    const std::u16string key = make_key(path);
    // Each turn handles one name: for `/docs/readme` the keys looked up are `\docs` and then
    // `\docs\readme`. With capitals of 17 for the second, characters 0 and 4 of its name are
    // raised, which gives `ReadMe`.
    for (std::size_t end = 0; end < key.size();) {
        const std::size_t begin = end + 1;
        end = std::min(key.find(u'\\', begin), key.size());
        const std::uint64_t* const capitals = find_capitals(key.substr(0, end));
        // A name that was never set, and characters past the first 64, keep the case in which they
        // were passed.
        if (!capitals) continue;
        for (std::size_t i = 0; i < std::min(end - begin, max_capitals); ++i)
            path[begin + i] = static_cast<char16_t>(key[begin + i] - (*capitals >> i & 1) * (u'a' - u'A'));
    }
    return path;
}

// Returns null for an unknown path.
const std::uint64_t* overlay_table::find_capitals(const std::u16string& key) const {
    if (const auto found = unsynced_.find(key); found != unsynced_.end()) return &found->second.capitals;
    const auto found = synced_.find(hash(key));
    return found == synced_.end() ? nullptr : &found->second;
}

} // namespace halvesta
