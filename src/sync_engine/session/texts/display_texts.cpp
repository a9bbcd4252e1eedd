#include "sync_engine/session/texts/display_texts.h"

#include "platform/settings/profile.h"
#include "plugin_support/files/folders.h"
#include "plugin_support/machine/product_key.h"
#include "plugin_support/text/size_text.h"
#include "sync_engine/base/numbers.h"
#include "sync_engine/base/text.h"

#include <cstdio>

namespace halvesta {
namespace {

std::u16string time_stamp(const platform::calendar_time& time) {
    char text[40];
    std::snprintf(text, sizeof text, "%04d-%02d-%02d-%02d-%02d-%02d", time.year, time.month, time.day,
                  time.hour, time.minute, time.second);
    return utf8_to_wide(text);
}

} // namespace

std::u16string format_size_text(std::uint64_t bytes) {
    return utf8_to_wide(plugin_support::size_text(bytes, " "));
}

std::u16string format_speed_text(std::uint64_t bytes_per_second) {
    const plugin_support::size_unit in = plugin_support::unit_of_size(bytes_per_second);
    if (in.shift == 0) return u"< 1 KB/s";
    return uint64_to_wstring(bytes_per_second >> in.shift) + u' ' + utf8_to_wide(in.name) + u"/s";
}

std::string_view file_state_name(file_state state) {
    switch (state) {
    case file_state::unknown: return "FILE_STAT_UNKNOWN";
    case file_state::syncing: return "FILE_STAT_SYNCING";
    case file_state::synced: return "FILE_STAT_SUCCEED";
    case file_state::failed: return "FILE_STAT_FAILED";
    }
    return "UNKNWON";
}

std::u16string read_computer_name() {
    constexpr std::size_t max_length = 259;
    const auto name =
        platform::read_profile(plugin_support::get_app_data_dir(false, false) + "Appsetting.cfg",
                               "Quickmere Setting Value", "ComputerName", max_length);
    return utf8_to_wide(name.value_or(""));
}

std::u16string make_conflict_name(std::u16string_view path, const locale_module& locale,
                                  std::u16string_view computer_name, const platform::calendar_time& time) {
    const std::size_t last = path.find_last_of(u".\\");
    const std::size_t extension = last != path.npos && path[last] == u'.' ? last : path.size();
    return std::u16string(path).insert(extension, u'(' + std::u16string(computer_name) +
                                                      locale.load_string(text_id::conflict_mark) +
                                                      time_stamp(time) + u')');
}

std::u16string version_text() {
    return utf8_to_wide(plugin_support::product_version());
}

std::u16string version_header(const locale_module& locale) {
    return locale.load_string(text_id::product_name) + u"  " + version_text() + u"\r\n";
}

} // namespace halvesta
