/*
 * Turns arbitrary text into a single path component, and reserves room in its length for the files
 * that are named after it. Both fit_name and free_name use the same limit, so a numbered name fits
 * as well.
 */
#include "download/tasks/naming/safe_name.h"

#include "download/tasks/progress/left_files.h"
#include "platform/files/whole_file.h"
#include "platform/text/text.h"
#include "plugin_support/files/temp_filename.h"

namespace ferrant {
namespace {

// Returns the longest name that leaves room for ".vq.cfg" and the temporary file's additions.
std::size_t max_name_length() {
    constexpr std::size_t file_system_limit = 255;
    return file_system_limit - plugin_support::cfg_file_name("").size() - platform::temporary_name_overhead;
}

bool is_forbidden(char16_t c) {
    const bool is_control = c < u' ' || (c >= 0x7F && c < 0xA0);
    return is_control || std::u16string_view(u":*?\"<>|").find(c) != std::u16string_view::npos;
}

} // namespace

std::string sanitize_name(std::string_view name) {
    // Without a separator, npos + 1 wraps to 0 and the whole name is kept; "a/b\c.txt" gives
    // "c.txt".
    std::u16string last_part = platform::to_utf16(name.substr(name.find_last_of("\\/") + 1));
    std::erase_if(last_part, is_forbidden);
    // This check must follow the erasing: ".:." only then becomes "..", which would name the
    // parent folder.
    return last_part.find_first_not_of(u'.') == last_part.npos ? std::string() : platform::to_utf8(last_part);
}

std::string fit_name(std::string_view name) {
    return plugin_support::cut_file_name(name, max_name_length());
}

std::string free_name(std::string_view folder, std::string_view name, bool check_data_file) {
    return plugin_support::get_unique_file_name(folder, name, check_data_file, max_name_length(),
                                                delete_crash_remains);
}

} // namespace ferrant
