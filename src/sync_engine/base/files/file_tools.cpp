#include "sync_engine/base/files/file_tools.h"

#include "platform/error.h"
#include "platform/files/directory.h"
#include "platform/files/path.h"
#include "sync_engine/base/files/file_enumerator.h"
#include "sync_engine/base/numbers.h"
#include "sync_engine/base/text.h"

#include <algorithm>
#include <optional>
#include <random>

namespace halvesta::file_util {
namespace {

bool take(const std::optional<std::string>& found, file_path& path) {
    if (found) path = file_path::from_utf8(*found);
    return found.has_value();
}

std::uint64_t size_of_all(FileEnumerator&& files) {
    std::uint64_t size = 0;
    while (!files.Next().empty()) size += files.find_info()->info.size;
    return size;
}

// Tries names with random numbers until `make` succeeds with one. Returns false after 50 failures.
template <class Make>
bool make_unique(const file_path& folder, std::u16string_view prefix, std::u16string_view ending,
                 file_path& made, Make make) {
    std::random_device random;
    for (int tries = 0; tries < 50; ++tries) {
        const std::u16string number = uint_to_wstring(random() % 32767);
        const file_path path = folder.append(std::u16string(prefix).append(number).append(ending));
        if (!make(path)) continue;
        made = path;
        return true;
    }
    return false;
}

} // namespace

bool make_absolute_path(file_path& path) {
    return take(platform::full_path(path.utf8()), path);
}

file_path directory_of(const file_path& path) {
    file_path full = path;
    if (!make_absolute_path(full)) return {};
    // Positions are the same in both strings, because an absolute path is not changed.
    const std::size_t name = ends_with_separator(path) ? path.text().size() : full.text().rfind(u'\\') + 1;
    return file_path(path.text().substr(0, name)).strip_trailing_separators();
}

bool path_lies_under(const file_path& parent, const file_path& child) {
    file_path above = parent, below = child;
    if (!make_absolute_path(above) || !make_absolute_path(below)) return false;
    const std::size_t length = above.text().size();
    return starts_with_wide(below.text(), above.text(), false) &&
           below.text().substr(length).starts_with(u'\\');
}

bool ends_with_separator(const file_path& path) {
    return !path.empty() && is_path_separator(path.text().back());
}

bool ensure_trailing_separator(file_path& path) {
    if (!directory_exists(path)) return false;
    if (!ends_with_separator(path)) path = file_path(path.text() + u'\\');
    return true;
}

std::u16string extension_without_dot(const file_path& path) {
    const file_path name = path.base_name();
    const std::size_t dot = name.text().rfind(u'.');
    return dot == std::u16string::npos ? std::u16string() : name.text().substr(dot + 1);
}

std::u16string insert_before_last_dot(std::u16string_view text, std::u16string_view insertion) {
    const std::size_t last = text.find_last_of(u".\\/");
    const std::size_t position = last != text.npos && text[last] == u'.' ? last : text.size();
    return std::u16string(text).insert(position, insertion);
}

bool copy_file(const file_path& source, const file_path& target) {
    return !is_too_long(source) && !is_too_long(target) &&
           platform::copy_file(source.utf8(), target.utf8(), platform::if_exists::replace);
}

bool replace_file(const file_path& target, const file_path& source) {
    return platform::move_file(source.utf8(), target.utf8(), platform::if_exists::replace);
}

bool path_is_writable(const file_path& path) {
    const platform::open_options how{.access = platform::access_write_data,
                                     .share = platform::share_all,
                                     .flags = platform::flag_open_directories};
    return static_cast<bool>(platform::open_file(path.utf8(), how));
}

bool set_file_times(const file_path& path, time_value last_accessed, time_value last_modified) {
    const scoped_handle file = open_file(path, open_if_exists | access_write_attributes);
    return file && set_handle_times(file.get(), last_accessed, last_modified);
}

bool get_local_creation_time(platform::handle file, calendar_time& time) {
    const auto info = platform::get_file_info(file);
    if (info) time = platform::to_local(info->created);
    return info.has_value();
}

bool get_local_creation_time(const file_path& path, calendar_time& time) {
    const scoped_handle file = open_file(path, open_if_exists | access_read);
    return file && get_local_creation_time(file.get(), time);
}

int count_entries_created_since(const file_path& folder, time_value time) {
    const auto listing = platform::list_directory(folder.utf8());
    if (!listing) return 0;
    return static_cast<int>(std::ranges::count_if(*listing, [&](const platform::directory_entry& entry) {
        return entry.name != "." && entry.name != ".." && entry.info.created >= time_to_file_time(time);
    }));
}

bool is_directory_empty(const file_path& folder) {
    FileEnumerator entries(folder, false, enum_files | enum_directories);
    return entries.Next().empty() && entries.complete();
}

std::uint64_t compute_directory_size(const file_path& folder) {
    return size_of_all(FileEnumerator(folder, true, enum_files));
}

std::uint64_t compute_files_size(const file_path& folder, std::u16string_view pattern) {
    return size_of_all(FileEnumerator(folder, false, enum_files, pattern));
}

bool delete_empty_directory(const file_path& folder, std::int32_t& code) {
    if (is_too_long(folder)) return false;
    code = 0;
    if (platform::remove_directory(folder.utf8())) return true;
    const std::uint32_t reason = platform::last_error();
    code = reason == platform::directory_not_empty ? folder_not_empty : static_cast<std::int32_t>(reason);
    return !path_exists(folder);
}

bool get_temp_dir(file_path& folder) {
    return take(platform::find_folder(platform::known_folder::temporary), folder);
}

bool create_temp_file_in_dir(const file_path& folder, file_path& file) {
    return make_unique(folder, u"", u".tmp", file, [](const file_path& path) {
        return static_cast<bool>(open_file(path, create_if_absent | access_write));
    });
}

bool create_temp_dir_in_dir(const file_path& folder, std::u16string_view prefix, file_path& created) {
    return make_unique(folder, prefix, u"", created,
                       [](const file_path& path) { return platform::create_directory(path.utf8()); });
}

bool create_temp_file(file_path& file) {
    return get_temp_dir(file) && create_temp_file_in_dir(file_path(file), file);
}

bool create_new_temp_dir(std::u16string_view prefix, file_path& created) {
    file_path folder;
    return get_temp_dir(folder) && create_temp_dir_in_dir(folder, prefix, created);
}

bool get_data_folder(file_path& folder, bool per_user) {
    using platform::known_folder;
    file_path above;
    if (!take(platform::find_folder(per_user ? known_folder::user_data : known_folder::common_data), above))
        return false;
    folder = above.append(u"Norvek Network\\Norvek");
    return true;
}

} // namespace halvesta::file_util
