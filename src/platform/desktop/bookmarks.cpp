#include "platform/desktop/bookmarks.h"

#include "platform/desktop/file_uri.h"
#include "platform/error.h"
#include "platform/files/directory.h"
#include "platform/files/path.h"
#include "platform/files/whole_file.h"
#include "platform/text/text.h"

#include <algorithm>

namespace platform {
namespace {

std::optional<std::string> bookmarks_file() {
    const auto settings = find_folder(known_folder::user_data);
    if (!settings) return std::nullopt;
    const std::string folder = *settings + "\\gtk-3.0";
    if (!create_directory_tree(folder, folder_access::owner_only)) return std::nullopt;
    return folder + "\\bookmarks";
}

// Returns true for a line "URI label" with the bookmark's folder and label.
bool is_line_of(const bookmark& which, std::string_view line) {
    const std::size_t blank = line.find(' ');
    if (blank == line.npos || line.substr(blank + 1) != which.label) return false;
    const auto native = from_file_uri(line.substr(0, blank));
    const auto folder = native ? from_native_path(*native) : std::nullopt;
    return folder && equal_ignoring_case(*folder, full_path(which.folder).value_or(""));
}

struct text_range {
    std::size_t begin, size; // without the line break
};

// Returns the bookmark's line. Of several, the last is the program's: it was added to those of the user.
std::optional<text_range> find_line(const bookmark& which, std::string_view text) {
    std::optional<text_range> found;
    for (std::size_t begin = 0; begin < text.size();) {
        const std::size_t end = std::min(text.find('\n', begin), text.size());
        if (is_line_of(which, text.substr(begin, end - begin))) found = {begin, end - begin};
        begin = end + 1;
    }
    return found;
}

// Appends a line so that removing it gives the same text again, whether or not that ends with a line break.
std::string with_line(std::string text, std::string_view line) {
    if (text.empty() || text.ends_with('\n')) return text.append(line).append("\n");
    return text.append("\n").append(line);
}

std::string without_line(std::string text, text_range line) {
    const bool is_last =
        line.begin + line.size == text.size(); // it has no line break, so the previous one goes
    return text.erase(line.begin - (is_last && line.begin > 0), line.size + 1);
}

} // namespace

bool has_bookmark(const bookmark& which) {
    const auto file = bookmarks_file();
    const auto text = file ? read_whole_file(*file) : std::nullopt;
    return text && find_line(which, *text);
}

bool add_bookmark(const bookmark& added, const std::optional<bookmark>& old) {
    const auto file = bookmarks_file();
    const auto native = native_path(added.folder);
    if (!file || !native) return false;
    if (added.label.find('\n') != std::string::npos) {
        set_last_error(invalid_parameter);
        return false;
    }
    const std::string line = to_file_uri(*native) + " " + added.label;
    return change_whole_file(*file, [&](std::string text) {
        const auto place = old ? find_line(*old, text) : std::nullopt;
        return place ? text.replace(place->begin, place->size, line) : with_line(std::move(text), line);
    });
}

bool remove_bookmark(const bookmark& which) {
    const auto file = bookmarks_file();
    return file && change_whole_file(*file, [&](const std::string& text) {
               const auto line = find_line(which, text);
               return line ? without_line(text, *line) : text;
           });
}

} // namespace platform
