#include "sync_engine/base/files/file_path.h"

#include "plugin_support/text/no_case.h"

#include <algorithm>

namespace halvesta {
namespace {

using plugin_support::equals_no_case_w;
using std::u16string_view;

constexpr u16string_view separators = u"\\/";

// Returns the length of a leading "C:", or 0.
std::size_t drive_length(u16string_view path) {
    const auto is_letter = [](char16_t c) { return (c >= u'A' && c <= u'Z') || (c >= u'a' && c <= u'z'); };
    return path.size() >= 2 && path[1] == u':' && is_letter(path[0]) ? 2 : 0;
}

u16string_view without_trailing_separators(u16string_view path) {
    const std::size_t shortest = drive_length(path) + 1; // a lone separator is a root
    const bool network_root = path.size() == shortest + 1 && is_path_separator(path[shortest - 1]) &&
                              is_path_separator(path[shortest]);
    if (network_root) return path;
    while (path.size() > shortest && is_path_separator(path.back())) path.remove_suffix(1);
    return path;
}

u16string_view folder_of(u16string_view path) {
    path = without_trailing_separators(path);
    const std::size_t drive = drive_length(path);
    const std::size_t last = path.find_last_of(separators);
    std::size_t length = last;
    if (last == path.npos)
        length = drive;
    else if (last == drive || (last == drive + 1 && is_path_separator(path[drive])))
        length = last + 1; // a root keeps its separators
    path = without_trailing_separators(path.substr(0, length));
    return path.empty() ? u"." : path;
}

u16string_view name_of(u16string_view path) {
    path = without_trailing_separators(path);
    path.remove_prefix(drive_length(path));
    const std::size_t last = path.find_last_of(separators);
    return last == path.npos || last + 1 == path.size() ? path : path.substr(last + 1);
}

// Returns the position of the extension in a name or path, or npos if there is none.
std::size_t extension_position(u16string_view name) {
    if (name == u"." || name == u"..") return name.npos;
    const std::size_t last = name.rfind(u'.');
    if (last == name.npos || last == 0) return last;
    const u16string_view ending = name.substr(last + 1);
    const auto has_extension = [&](u16string_view packed) { return equals_no_case_w(ending, packed); };
    if (!std::ranges::any_of(std::initializer_list<u16string_view>{u"gz", u"z", u"bz2"}, has_extension))
        return last;

    const std::size_t before = name.find_last_of(u".\\/", last - 1);
    const bool joins =
        before != name.npos && name[before] == u'.' && last - before >= 2 && last - before <= 5;
    return joins ? before : last;
}

// Returns true if the path ends in a name that can take an extension.
bool names_file(u16string_view path) {
    const u16string_view name = name_of(path);
    return !name.empty() && name != u"." && name != u"..";
}

std::u16string replace_slashes(std::u16string path) {
    std::ranges::replace(path, u'/', u'\\');
    return path;
}

} // namespace

bool file_path::equals(const file_path& other) const {
    const u16string_view a = text_, b = other.text_;
    if (drive_length(a) == 0 || drive_length(b) == 0) return a == b;
    return equals_no_case_w(a.substr(0, 2), b.substr(0, 2)) && a.substr(2) == b.substr(2);
}

file_path file_path::dir_name() const {
    return file_path(std::u16string(folder_of(text_)));
}

file_path file_path::base_name() const {
    return file_path(std::u16string(name_of(text_)));
}

std::u16string file_path::extension() const {
    const u16string_view name = name_of(text_);
    const std::size_t position = extension_position(name);
    return std::u16string(position == name.npos ? u"" : name.substr(position));
}

file_path file_path::append(u16string_view component) const {
    if (text_ == u".") return file_path(std::u16string(component));
    const u16string_view folder = without_trailing_separators(text_);
    const bool joins = folder.empty() || component.empty() || is_path_separator(folder.back()) ||
                       folder.size() == drive_length(folder);
    std::u16string joined;
    joined.reserve(folder.size() + 1 + component.size());
    joined.append(folder).append(joins ? u"" : u"\\").append(component);
    return file_path(std::move(joined));
}

bool file_path::is_absolute() const {
    const std::size_t drive = drive_length(text_);
    if (drive > 0) return text_.size() > drive && is_path_separator(text_[drive]);
    return text_.size() >= 2 && is_path_separator(text_[0]) && is_path_separator(text_[1]);
}

file_path file_path::strip_trailing_separators() const {
    return file_path(std::u16string(without_trailing_separators(text_)));
}

file_path file_path::remove_prefix(const file_path& prefix) const {
    return text_.starts_with(prefix.text_) ? file_path(text_.substr(prefix.text_.size())) : *this;
}

file_path file_path::to_backslashes() const {
    return file_path(replace_slashes(text_));
}

file_path file_path::to_relative_backslashes() const {
    std::u16string text = replace_slashes(text_);
    if (text.starts_with(u'\\')) text.erase(0, 1);
    return file_path(std::move(text));
}

file_path file_path::to_lower() const {
    std::u16string text = text_;
    for (char16_t& c : text) c = platform::to_lower(c);
    return file_path(std::move(text));
}

std::vector<std::u16string> file_path::components() const {
    std::vector<std::u16string> names;
    u16string_view rest = text_;
    for (u16string_view folder; (folder = folder_of(rest)) != rest; rest = folder) {
        const u16string_view name = name_of(rest);
        if (name.find_first_not_of(separators) != name.npos) names.emplace_back(name);
    }
    const u16string_view root = name_of(rest);
    if (!root.empty() && root != u".") names.emplace_back(root);
    if (drive_length(rest) > 0) names.emplace_back(rest.substr(0, 2));
    std::ranges::reverse(names);
    return names;
}

file_path file_path::rebuild() const {
    file_path path;
    for (const std::u16string& name : components()) path = path.append(name);
    return path;
}

bool file_path::references_parent() const {
    return std::ranges::count(components(), u"..") > 0;
}

bool file_path::append_relative_path(const file_path& child, file_path* out) const {
    const std::vector<std::u16string> above = components(), below = child.components();
    if (above.empty() || above.size() >= below.size()) return false;
    if (file_path(above[0]) != file_path(below[0])) return false; // the drive ignores case
    if (!std::equal(above.begin() + 1, above.end(), below.begin() + 1)) return false;
    if (out)
        for (std::size_t i = above.size(); i < below.size(); ++i) *out = out->append(below[i]);
    return true;
}

file_path file_path::insert_before_extension(u16string_view suffix) const {
    if (suffix.empty()) return *this;
    if (!names_file(text_)) return {};
    return file_path(remove_extension().text_.append(suffix).append(extension()));
}

file_path file_path::replace_extension(u16string_view extension) const {
    if (!names_file(text_)) return {};
    const file_path bare = remove_extension();
    if (extension.empty() || extension == u".") return bare;
    return file_path((bare.text_ + (extension.starts_with(u'.') ? u"" : u".")).append(extension));
}

file_path file_path::remove_extension() const {
    return extension().empty() ? *this : file_path(text_.substr(0, extension_position(text_)));
}

bool file_path::matches_extension(u16string_view wanted) const {
    return paths_equal_ignore_case(wanted, extension());
}

int compare_paths_ignore_case(u16string_view a, u16string_view b) {
    const auto upper = [](char16_t c) { return c >= u'a' && c <= u'z' ? c - u'a' + u'A' : c; };
    for (std::size_t i = 0; i < std::min(a.size(), b.size()); ++i)
        if (const int difference = upper(a[i]) - upper(b[i])) return difference < 0 ? -1 : 1;
    return a.size() == b.size() ? 0 : a.size() < b.size() ? -1 : 1;
}

} // namespace halvesta
