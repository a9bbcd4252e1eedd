#include "sync_engine/state/paths/path_filter.h"

#include "sync_engine/base/text.h"

#include <algorithm>

namespace halvesta {
namespace {

constexpr std::size_t max_path_length = 244; // in UTF-16 units

bool is_device_name(std::u16string_view name) {
    constexpr text_piece plain[] = {"con", "aux", "nul", "prn"};
    const auto equals = [&](text_piece device) { return equals_lower_ascii(name, device); };
    if (std::ranges::any_of(plain, equals)) return true;
    const bool is_numbered = name.size() == 4 && u'0' <= name[3] && name[3] <= u'9';
    return is_numbered && (starts_with_wide(name, u"com", false) || starts_with_wide(name, u"lpt", false));
}

} // namespace

bool is_ignored_name(std::u16string_view name) {
    constexpr std::u16string_view whole_names[] = {u"Desktop.ini", u"Thumbs.db", u"pagefile.sys",
                                                   cache_folder_name};
    if (name.ends_with(u"download.fcg")) return true;
    const auto equals = [&](std::u16string_view ignored) { return paths_equal_ignore_case(name, ignored); };
    if (std::ranges::any_of(whole_names, equals)) return true;
    // FUSE gives the second name to a file that is deleted while a program, such as this one, reads it.
    // Nothing reports its end.
    return name.starts_with(u"~$") || name.starts_with(u".fuse_hidden") ||
           (name.starts_with(u'~') && name.ends_with(u".tmp"));
}

bool is_lock_name(std::u16string_view name) {
    return name.starts_with(u".~lock.");
}

bool is_reserved_device_name(const file_path& local_path) {
    const std::u16string name = local_path.base_name().text();
    return name.empty() || local_path.text().size() > max_path_length ||
           name.find_first_of(u"/\\?*:|\"<>") != name.npos || is_device_name(name);
}

} // namespace halvesta
