#pragma once

#include "platform/text/text.h"

#include <string>
#include <string_view>
#include <vector>

namespace halvesta {

// The path of a local file as text: `C:\Norvek\a.txt`. It is kept exactly as given, and nothing here looks at
// the file system. `\` and `/` both separate names; what is written is always `\`.
class file_path {
public:
    file_path() = default;
    explicit file_path(std::u16string text) : text_(std::move(text)) {}
    static file_path from_utf8(std::string_view text) { return file_path(platform::to_utf16(text)); }

    const std::u16string& text() const { return text_; }
    std::string utf8() const { return platform::to_utf8(text_); }
    bool empty() const { return text_.empty(); }

    // Letter by letter, but for the case of the drive.
    bool equals(const file_path& other) const;
    friend bool operator==(const file_path& a, const file_path& b) { return a.equals(b); }

    file_path dir_name() const;  // "." when there is no folder in it, and a root for itself
    file_path base_name() const; // without separators at its end, unless it is a root
    // With its dot. ".tar.gz" and its like count as one extension, and ".profile" is all extension.
    std::u16string extension() const;

    // Joined with one separator, where one is needed. A path of "." gives the component alone.
    file_path append(std::u16string_view component) const;
    file_path append_path(const file_path& component) const { return append(component.text_); }
    file_path append_ascii(std::string_view component) const { return append(platform::to_utf16(component)); }

    bool is_absolute() const; // from a drive's root on, or from two separators on
    file_path strip_trailing_separators() const;
    file_path remove_prefix(const file_path& prefix) const; // what follows keeps its separator
    file_path to_backslashes() const;
    file_path to_relative_backslashes() const; // also without one separator at its start
    file_path to_lower() const;                // A to Z

    // The names from the root on: "C:", "\", "Norvek", "a.txt".
    std::vector<std::u16string> components() const;
    file_path rebuild() const; // the names joined again: with no more separators than it takes
    bool references_parent() const;

    // Whether the child lies somewhere below this path, name by name. What leads there is appended to `out`.
    bool append_relative_path(const file_path& child, file_path* out) const;
    bool is_parent_of(const file_path& child) const { return append_relative_path(child, nullptr); }

    // These are empty for a path that ends in no file's name.
    file_path insert_before_extension(std::u16string_view suffix) const;
    file_path insert_before_extension_ascii(std::string_view suffix) const {
        return insert_before_extension(platform::to_utf16(suffix));
    }
    file_path replace_extension(std::u16string_view extension) const; // with or without its dot

    file_path remove_extension() const;
    bool matches_extension(std::u16string_view extension) const; // whatever the case

private:
    std::u16string text_;
};

constexpr bool is_path_separator(char16_t c) {
    return c == u'\\' || c == u'/';
}

// Without regard to the case of A to Z: -1, 0 or 1.
int compare_paths_ignore_case(std::u16string_view a, std::u16string_view b);
inline bool paths_equal_ignore_case(std::u16string_view a, std::u16string_view b) {
    return compare_paths_ignore_case(a, b) == 0;
}

} // namespace halvesta
