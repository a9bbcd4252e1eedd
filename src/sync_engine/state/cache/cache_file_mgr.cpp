#include "sync_engine/state/cache/cache_file_mgr.h"

#include "platform/error.h"
#include "platform/files/directory.h"
#include "platform/files/file.h"
#include "platform/files/volume.h"
#include "plugin_support/base/assertion.h"
#include "plugin_support/files/temp_filename.h"
#include "sync_engine/base/files/file_enumerator.h"
#include "sync_engine/base/files/file_util.h"
#include "sync_engine/base/numbers.h"
#include "sync_engine/base/text.h"
#include "sync_engine/state/file_errors.h"
#include "sync_engine/state/paths/path_filter.h"
#include "sync_engine/state/tree/file_node.h"

#include <algorithm>
#include <cstdio>

namespace halvesta {
namespace {

enum timer : std::uint32_t {
    timer_clean_up = 601,
    timer_free_space = 602,
};

// In milliseconds.
constexpr std::uint32_t hour = 3'600'000;
constexpr std::uint32_t minute = 60'000;
constexpr std::uint32_t time_to_retry = 30'000; // what did not fit

constexpr platform::file_time days_to_keep = 30;
constexpr platform::file_time day_length = 86'400 * platform::file_time_second;

constexpr std::uint64_t enough_free_space = 5ull << 30;
constexpr std::uint64_t download_overhead = 1 << 20; // for what a download keeps beside its file

bool is_day_name(std::u16string_view name) {
    return name.size() == 8 && std::ranges::all_of(name, [](char16_t c) { return u'0' <= c && c <= u'9'; });
}

std::u16string kept_name(std::string_view id, std::u16string_view own_name) {
    constexpr std::size_t max_length = 200, max_bytes = 255;
    constexpr std::u16string_view cut_mark = u"..._";
    const std::u16string name = utf8_to_wide(id) + u'_' + std::u16string(own_name);
    if (name.size() <= max_length && wide_to_utf8(name).size() <= max_bytes) return name;
    const bool splits_character = name.size() > max_length && (name[max_length] & 0xFC00) == 0xDC00;
    const std::string start = wide_to_utf8(name.substr(0, max_length - splits_character));
    return utf8_to_wide(plugin_support::cut_file_name(start, max_bytes - cut_mark.size())).append(cut_mark);
}

std::string log_time(platform::file_time time) {
    const platform::calendar_time t = platform::to_local(time);
    char text[40];
    std::snprintf(text, sizeof text, "%d-%d-%d %d:%d:%d", t.year, t.month, t.day, t.hour, t.minute, t.second);
    return text;
}

bool append_text_to_file(const platform::path_argument& path, std::string_view text) {
    const platform::unique_handle file = platform::open_file(path, {.access = platform::access_write,
                                                                    .share = platform::share_all,
                                                                    .disposition = platform::open_always});
    const auto info = platform::get_file_info(file.get());
    return info && platform::write_at(file.get(), info->size, text.data(), text.size());
}

} // namespace

std::string day_name(const platform::calendar_time& day) {
    char text[24];
    std::snprintf(text, sizeof text, "%04d%02d%02d", day.year, day.month, day.day);
    return text;
}

std::uint64_t lacking_space(const file_path& folder, std::uint64_t size) {
    const auto volume = platform::get_volume_info(folder.utf8());
    if (!volume || volume->total_space == 0) return 0; // it does not tell what it has
    const std::uint64_t wanted = std::min(volume->total_space / 10, enough_free_space) + size;
    return wanted - std::min(wanted, volume->free_space);
}

void cache_file_mgr::start() {
    clean_up();
    restart_timer(timer_clean_up, hour, true);
    restart_timer(timer_free_space, minute, true);
}

void cache_file_mgr::on_timeout(std::uint32_t timer_id) {
    if (timer_id == timer_free_space) return keep_disk_free();
    if (++hours_since_clean_up_ < 24) return;
    hours_since_clean_up_ = 0;
    clean_up();
}

file_path cache_file_mgr::keep_copy(const file_path& file, std::string_view content_id) {
    if (content_id.size() != no_content_id.size()) {
        platform::set_last_error(platform::invalid_parameter);
        return {};
    }
    const std::string id = hex_encode(content_id);
    const platform::file_time now = platform::current_file_time();
    const file_path day = delete_folder().append_ascii(day_name(platform::to_local(now)));
    const file_path folder = day.append_ascii(cache_subfolder(id));
    if (!root_.create_folders(folder)) return {};

    const std::u16string own_name = file.base_name().text();
    file_path kept = folder.append(kept_name(id, own_name));
    while (!root_.move(file, kept)) {
        if (platform::last_error() != platform::already_exists) return {};
        kept = folder.append(kept_name(id, uint_to_wstring(++name_number_) + u'_' + own_name));
    }
    append_log_line(day, file, kept, id, now);
    may_have_old_versions_ = true;
    return kept;
}

std::vector<file_path> cache_file_mgr::copies_of(std::string_view content_id) const {
    if (content_id == no_content_id) return {}; // of files that were kept without knowing their content
    const std::string id = hex_encode(content_id);
    std::vector<file_path> found;
    for (const file_path& day : day_folders()) {
        file_util::FileEnumerator copies(day.append_ascii(cache_subfolder(id)), false, file_util::enum_files,
                                         utf8_to_wide(id) + u"_*");
        for (file_path kept; !(kept = copies.Next()).empty();) found.push_back(std::move(kept));
    }
    return found;
}

void cache_file_mgr::clean_up(platform::file_time now) {
    const file_path newest_expired =
        file_path::from_utf8(day_name(platform::to_local(now - days_to_keep * day_length)));
    for (const file_path& day : day_folders()) {
        if (day.base_name().text() > newest_expired.text() || !root_.is_present()) return;
        if (!platform::delete_tree(root_.folder().without_links(day)))
            return log_file_error("delete", day.utf8());
    }
}

bool cache_file_mgr::make_room(std::uint64_t size) {
    const auto volume = platform::get_volume_info(root_.folder().root().utf8());
    if (!volume || volume->total_space == 0) return false; // it does not tell what it has
    const std::uint64_t needed = size + download_overhead;
    const std::vector<old_version> versions = old_versions(needed);
    // Perhaps another file has failed at the same moment, and room was made for that one.
    const bool was_room_made = last_deletion_ && platform::tick64() - *last_deletion_ < time_to_retry;
    if (versions.empty() && !was_room_made) return false;

    std::vector<std::uint64_t> freed{0}; // by deleting none, the oldest one, the oldest two...
    for (const old_version& version : versions) freed.push_back(freed.back() + version.size);
    const auto enough = std::ranges::partition_point(
        freed, [&](std::uint64_t bytes) { return bytes < needed && !has_room_for(needed - bytes); });
    if (enough == freed.end()) return false;
    return *enough > 0 ? delete_oldest(versions, *enough) : was_room_made;
}

void cache_file_mgr::keep_disk_free() {
    const std::uint64_t lacking = lacking_space(root_.folder().root());
    if (lacking > 0) delete_oldest(old_versions(lacking), lacking);
}

// Returns the oldest ones that have this size together, or all.
std::vector<old_version> cache_file_mgr::old_versions(std::uint64_t bytes) {
    if (!may_have_old_versions_ || !root_.is_present()) return {};
    std::vector<old_version> found = find_old_versions(root_.folder(), day_folders(), bytes);
    may_have_old_versions_ = !found.empty();
    return found;
}

// Returns false only if the file certainly does not fit. The attempt tells: a quota, for one, does not show
// in the volume's free space.
bool cache_file_mgr::has_room_for(std::uint64_t size) const {
    const file_path path = root_.folder().cache_folder().append(u"room");
    const platform::unique_handle file =
        platform::open_file(root_.folder().without_links(path), {.access = platform::access_write,
                                                                 .disposition = platform::create_new,
                                                                 .flags = platform::flag_delete_on_close});
    return (file && platform::reserve(file.get(), size)) || platform::last_error() != platform::disk_full;
}

// Returns false if it could not free as many bytes.
bool cache_file_mgr::delete_oldest(const std::vector<old_version>& versions, std::uint64_t bytes) {
    for (const old_version& version : versions) {
        if (bytes == 0) break;
        const platform::path_argument file = root_.folder().without_links(version.file);
        if (!root_.is_present() || !platform::get_file_info(root_.folder().without_links(version.newer)))
            continue;
        if (!platform::delete_file(file)) {
            log_file_error("delete", file.text());
            continue;
        }
        platform::write_debug_text("deleted an old version to make room: " + file.text());
        last_deletion_ = platform::tick64();
        bytes -= std::min(bytes, version.size);
    }
    return bytes == 0;
}

file_path cache_file_mgr::delete_folder() const {
    return root_.folder().cache_folder().append(u".delete");
}

std::vector<file_path> cache_file_mgr::day_folders() const {
    std::vector<file_path> days;
    file_util::FileEnumerator folders(delete_folder(), false, file_util::enum_directories);
    for (file_path folder; !(folder = folders.Next()).empty();)
        if (is_day_name(folder.base_name().text())) days.push_back(std::move(folder));
    debug_assert(std::ranges::is_sorted(days, {}, &file_path::text));
    if (!days.empty() && !root_.may_use(delete_folder())) days.clear();
    return days;
}

void cache_file_mgr::append_log_line(const file_path& day, const file_path& source, const file_path& kept,
                                     std::string_view id, platform::file_time time) {
    const file_path& root = root_.folder().root();
    const std::int64_t epoch = time_to_unix_seconds(time_from_file_time(time));
    const std::string line = source.remove_prefix(root).utf8() + '|' + kept.remove_prefix(root).utf8() + '|' +
                             std::string(id) + '|' + log_time(time) + '|' + int64_to_string(epoch) + "\r\n";
    if (append_text_to_file(root_.folder().without_strangers(day.append(u"cache.log")), line))
        log_failures_.note_success();
    else
        log_failures_.note_failure(last_error_text());
}

} // namespace halvesta
