/*
 * Collects a folder's representable names in one text buffer, then sorts the small entries that
 * point into it and drops names hidden by an earlier one.
 */
#include "platform/files/internal/folder_reader.h"

#include "platform/files/internal/folded_names.h"
#include "platform/text/text.h"

#include <algorithm>

namespace platform {
namespace {

// Packs eight bytes with the first one highest, so that comparing integers compares names: "Ab"
// gives 0x6162000000000000. Shorter names are padded with zeros and sort first.
std::uint64_t start_of(std::string_view name) {
    std::uint64_t start = 0;
    for (std::size_t i = 0; i < sizeof start; ++i)
        start = start << 8 | (i < name.size() ? static_cast<unsigned char>(to_lower(name[i])) : 0);
    return start;
}

} // namespace

bool read_visible_names(int folder, visible_names& names) {
    const bool read = read_names(folder, [&](std::string_view name, std::uint8_t type) {
        if (name.find('\\') != name.npos || !is_utf8(name)) {
            names.complete = false;
            return;
        }
        const auto length = static_cast<std::uint32_t>(name.size());
        // An offset stays valid when the text grows and moves; it must be taken before the name is
        // appended.
        names.entries.push_back({start_of(name), names.text.size(), length, type});
        names.text.insert(names.text.end(), name.data(), name.data() + length + 1);
    });
    using entry = visible_names::entry;
    std::ranges::sort(names.entries, [&](const entry& a, const entry& b) {
        return a.start != b.start ? a.start < b.start : comes_before(names.name(a), names.name(b));
    });
    // Sorting has made equal names neighbours, and the first stays: "README" hides "readme".
    const auto hidden = std::ranges::unique(names.entries, [&](const entry& a, const entry& b) {
        return a.start == b.start && equal_ignoring_case(names.name(a), names.name(b));
    });
    names.complete = names.complete && hidden.empty();
    names.entries.erase(hidden.begin(), hidden.end());
    return read;
}

} // namespace platform
