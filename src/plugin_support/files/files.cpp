#include "plugin_support/files/files.h"

#include "platform/error.h"
#include "platform/files/directory.h"
#include "platform/files/file.h"
#include "plugin_support/base/exceptions.h"

#include <optional>

namespace plugin_support {
namespace {

std::optional<platform::file_info> find_first(std::string_view path) {
    if (const auto info = platform::get_file_info(path)) return info;
    const std::size_t name = path.find_last_of("\\/") + 1;
    if (path.find_first_of("*?", name) == path.npos) return std::nullopt;
    const auto matches = platform::list_directory(path.substr(0, name), path.substr(name));
    if (!matches) return std::nullopt;
    return (*matches)[0].info;
}

// The two paths as they appear in an exception's text.
struct shown_names {
    std::string_view from, to;
};

[[noreturn]] void fail(std::string text, const char* between, shown_names shown) {
    const std::uint32_t reason = platform::last_error();
    throw file_exception(text.append(shown.from).append(between).append(shown.to), reason);
}

void rename(std::string_view from, std::string_view to, shown_names shown) {
    if (!platform::move_file(from, to)) fail("rename file error, old name is: ", " new name is: ", shown);
}

bool copy(std::string_view from, std::string_view to, bool overwrite, shown_names shown) {
    if (!overwrite && platform::get_file_info(to)) return true; // the literal name, not a pattern
    const auto if_exists = overwrite ? platform::if_exists::replace : platform::if_exists::fail;
    if (!platform::copy_file(from, to, if_exists))
        fail("copy file error, source name is: ", " dest name is: ", shown);
    return true;
}

} // namespace

std::int64_t get_file_size_by_name(std::string_view path) {
    const auto info = find_first(path);
    return info ? static_cast<std::int64_t>(info->size) : -1;
}

bool file_exists(std::string_view path) {
    if (path.ends_with('\\')) path.remove_suffix(1);
    return find_first(path).has_value();
}

bool is_directory(std::string_view path) {
    const auto info = platform::get_file_info(path);
    return info && info->is_directory();
}

bool create_directory(std::string_view path) {
    return platform::create_directory(path);
}

void rename_file(std::string_view from, std::string_view to) {
    rename(from, to, {from, to});
}

void rename_file_w(std::u16string_view from, std::u16string_view to) {
    rename(platform::to_utf8(from), platform::to_utf8(to), {});
}

void delete_file(std::string_view path) {
    if (!platform::delete_file(path)) throw file_exception("remove file error", platform::last_error());
}

bool copy_file(std::string_view from, std::string_view to, bool overwrite) {
    return copy(from, to, overwrite, {from, to});
}

bool copy_file_w(std::u16string_view from, std::u16string_view to, bool overwrite) {
    return copy(platform::to_utf8(from), platform::to_utf8(to), overwrite, {});
}

} // namespace plugin_support
