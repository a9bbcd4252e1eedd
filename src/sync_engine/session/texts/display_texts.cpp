#include "sync_engine/session/texts/display_texts.h"

#include "platform/settings/profile.h"
#include "plugin_support/files/file_version.h"
#include "plugin_support/files/folders.h"
#include "plugin_support/files/paths.h"
#include "sync_engine/base/numbers.h"
#include "sync_engine/base/text.h"
#include "sync_engine/state/preferences/product_key.h"

#include <algorithm>
#include <charconv>
#include <cmath>
#include <cstdio>

namespace halvesta {
namespace {

struct unit {
    std::uint64_t first_value;
    int shift;
    const char16_t* name;
};
constexpr unit units[] = {{1'048'576'000, 30, u" GB"}, {1'024'000, 20, u" MB"}, {1000, 10, u" KB"}};

// Returns null below the smallest unit.
const unit* unit_for(std::uint64_t bytes) {
    const auto found = std::ranges::find_if(units, [&](const unit& u) { return bytes >= u.first_value; });
    return found == std::end(units) ? nullptr : found;
}

std::u16string time_stamp(const platform::calendar_time& time) {
    char text[40];
    std::snprintf(text, sizeof text, "%04d-%02d-%02d-%02d-%02d-%02d", time.year, time.month, time.day,
                  time.hour, time.minute, time.second);
    return utf8_to_wide(text);
}

} // namespace

std::u16string format_size_text(std::uint64_t bytes) {
    const unit* const in = unit_for(bytes);
    if (!in) return uint64_to_wstring(bytes) + u" B";
    const auto value = static_cast<float>(std::ldexp(static_cast<double>(bytes), -in->shift));
    char text[32]; // to_chars, because printf would follow the program's locale
    const char* const end = std::to_chars(text, std::end(text), value, std::chars_format::fixed, 2).ptr;
    return utf8_to_wide({text, end}) + in->name;
}

std::u16string format_speed_text(std::uint64_t bytes_per_second) {
    const unit* const in = unit_for(bytes_per_second);
    return in ? uint64_to_wstring(bytes_per_second >> in->shift) + in->name + u"/s" : u"< 1 KB/s";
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
    const std::string installed = read_product_reg_value("Version");
    return utf8_to_wide(
        installed.empty() ? plugin_support::file_version_string(plugin_support::get_exe_path()) : installed);
}

std::u16string version_header(const locale_module& locale) {
    return locale.load_string(text_id::product_name) + u"  " + version_text() + u"\r\n";
}

} // namespace halvesta
