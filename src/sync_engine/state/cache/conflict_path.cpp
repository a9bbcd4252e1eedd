#include "sync_engine/state/cache/conflict_path.h"

#include "plugin_support/files/temp_filename.h"
#include "sync_engine/base/text.h"
#include "sync_engine/session/texts/display_texts.h"
#include "sync_engine/state/paths/path_filter.h"

namespace halvesta {
namespace {

constexpr std::size_t max_name_bytes = 255;
constexpr std::size_t max_computer_bytes = 100; // leaves room for the file's own name

// Returns the computer's name as a part of file names. The user may have typed anything.
std::u16string computer_name_in_files() {
    std::u16string name = read_computer_name();
    constexpr std::u16string_view forbidden = u"/\\?*:|\"<>";
    std::erase_if(name, [&](char16_t c) { return c < u' ' || forbidden.find(c) != forbidden.npos; });
    return utf8_to_wide(plugin_support::cut_file_name(wide_to_utf8(name), max_computer_bytes));
}

} // namespace

file_path make_conflict_path(const file_path& path, const locale_module& locale, platform::file_time time) {
    const std::u16string computer = computer_name_in_files();
    const platform::calendar_time stamp = platform::to_local(time);
    const std::string own_name = path.base_name().utf8();
    file_path longest; // of those that fit on the disk
    for (std::size_t length = own_name.size(); length > 0; --length) {
        const std::string cut = plugin_support::cut_file_name(own_name, length);
        if (cut.size() < length) continue; // a shorter one gives the same, or nothing
        const file_path changed(
            make_conflict_name(path.dir_name().append_ascii(cut).text(), locale, computer, stamp));
        const file_path name = changed.base_name();
        if (name.utf8().size() > max_name_bytes) continue;
        if (!is_reserved_device_name(changed) && !is_ignored_name(name.text())) return changed;
        if (longest.empty()) longest = changed;
    }
    return longest;
}

} // namespace halvesta
