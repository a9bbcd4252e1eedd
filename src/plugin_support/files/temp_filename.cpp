#include "plugin_support/files/temp_filename.h"

#include "platform/files/file_info.h"
#include "platform/text/text.h"
#include "plugin_support/files/files.h"

#include <algorithm>
#include <stdexcept>

namespace plugin_support {
namespace {

constexpr std::string_view data_suffix = ".vq";
constexpr std::string_view cfg_suffix = ".vq.cfg";

struct name_parts {
    std::string_view base;
    std::string_view ext; // with its dot
};

name_parts split(std::string_view name) {
    const std::size_t dot = std::min(name.rfind('.'), name.size());
    return {name.substr(0, dot), name.substr(dot)};
}

// Returns the longest start of a UTF-8 text that has at most this many bytes.
std::string_view cut_text(std::string_view text, std::size_t length) {
    const auto continues_character = [](char c) { return (c & 0xC0) == 0x80; };
    while (length > 0 && length < text.size() && continues_character(text[length])) --length;
    return text.substr(0, length);
}

// Returns the name with a mark before its extension, cut so that all of it fits.
std::string marked(std::string_view name, std::string_view mark, std::size_t max_length) {
    constexpr std::size_t longest_character = 4;
    name_parts parts = split(name);
    const std::size_t room = max_length - mark.size();
    if (name.size() > room && parts.ext.size() + longest_character > room) parts = {name, {}};
    return std::string(cut_text(parts.base, room - parts.ext.size())).append(mark).append(parts.ext);
}

// Checks the literal name, unlike file_exists: names of downloads may contain wildcard characters.
bool exists(const std::string& path) {
    return platform::get_file_info(path).has_value();
}

bool is_number_in_parentheses(std::string_view text) {
    return text.size() > 2 && text.front() == '(' && text.back() == ')' &&
           text.find_first_not_of("0123456789", 1) == text.size() - 1;
}

} // namespace

std::string data_file_name(std::string_view path) {
    return std::string(path).append(data_suffix);
}

std::string cfg_file_name(std::string_view path) {
    return std::string(path).append(cfg_suffix);
}

std::string strip_temp_suffix(std::string_view name) {
    for (const std::string_view suffix : {cfg_suffix, data_suffix})
        if (name.ends_with(suffix)) return std::string(name.substr(0, name.size() - suffix.size()));
    return std::string(name);
}

std::string get_file_ext_lower(std::string_view name) {
    const std::string_view ext = split(name).ext;
    return platform::to_lower(ext.substr(std::min<std::size_t>(1, ext.size())));
}

std::string strip_file_ext(std::string_view name) {
    return std::string(split(name).base);
}

std::string get_unique_file_name(std::string_view folder, std::string_view name, bool check_data_file,
                                 std::size_t max_length,
                                 const std::function<void(const std::string& path)>& tidy_up) {
    const auto taken = [&](const std::string& candidate) {
        const std::string path = std::string(folder) + candidate;
        if (tidy_up) tidy_up(path);
        return exists(path) || (check_data_file && exists(data_file_name(path))) ||
               exists(cfg_file_name(path));
    };
    std::string candidate = cut_file_name(name, max_length);
    for (unsigned number = 1; taken(candidate); ++number)
        candidate = marked(name, '(' + std::to_string(number) + ')', max_length);
    return candidate;
}

std::string cut_file_name(std::string_view name, std::size_t max_length) {
    return marked(name, {}, max_length);
}

bool is_same_or_numbered_name(std::string_view first, std::string_view second) {
    const auto [base, ext] = split(first);
    const auto [other_base, other_ext] = split(second);
    return ext == other_ext && other_base.starts_with(base) &&
           (other_base.size() == base.size() || is_number_in_parentheses(other_base.substr(base.size())));
}

std::string make_final_name(std::string_view data_file) {
    if (!data_file.ends_with(data_suffix))
        throw std::logic_error(std::string(data_file) + " not have .vq postfix");
    std::string path(data_file.substr(0, data_file.size() - data_suffix.size()));
    if (exists(path)) {
        const std::size_t name = path.find_last_of("\\/") + 1;
        const std::string folder = path.substr(0, name);
        path = folder + get_unique_file_name(folder, path.substr(name), true);
    }
    rename_file(data_file, path);
    return path;
}

} // namespace plugin_support
