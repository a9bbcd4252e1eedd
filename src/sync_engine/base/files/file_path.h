#pragma once

#include "platform/text/text.h"

#include <string>
#include <string_view>
#include <vector>

namespace halvesta {

// The path of a local file, as text: `C:\Norvek\a.txt`. It is stored exactly as given, and no method accesses
// the file system. `\` and `/` both separate names; added separators are always `\`.
class file_path {
public:
    file_path() = default;
    explicit file_path(std::u16string text) : text_(std::move(text)) {}
    static file_path from_utf8(std::string_view text) { return file_path(platform::to_utf16(text)); }

    const std::u16string& text() const { return text_; }
    std::string utf8() const { return platform::to_utf8(text_); }
    bool empty() const { return text_.empty(); }

    // Compares exactly, except for the case of the drive letter.
    bool equals(const file_path& other) const;
    friend bool operator==(const file_path& a, const file_path& b) { return a.equals(b); }

    file_path dir_name() const;  // "." if there is no folder part; a root is its own parent
    file_path base_name() const; // without trailing separators, unless it is a root
    // Returns the extension with its dot. ".tar.gz" and the like count as one extension, and ".profile" is
    // all extension.
    std::u16string extension() const;

    // Returns the joined path, adding a separator if needed. Appending to "." gives the component alone.
    file_path append(std::u16string_view component) const;
    file_path append_path(const file_path& component) const { return append(component.text_); }
    file_path append_ascii(std::string_view component) const { return append(platform::to_utf16(component)); }

    bool is_absolute() const; // starts with a drive's root or two separators
    file_path strip_trailing_separators() const;
    file_path remove_prefix(const file_path& prefix) const; // the rest keeps its leading separator
    file_path to_backslashes() const;
    file_path to_relative_backslashes() const; // also drops one leading separator
    file_path to_lower() const;                // A to Z

    // Returns the components from the root on: "C:", "\", "Norvek", "a.txt".
    std::vector<std::u16string> components() const;
    file_path rebuild() const; // joins the components again, without redundant separators
    bool references_parent() const;

    // Returns true if the child is below this path, compared by component, and appends the relative path to
    // `out`.
    bool append_relative_path(const file_path& child, file_path* out) const;
    bool is_parent_of(const file_path& child) const { return append_relative_path(child, nullptr); }

    // These return an empty path if this one does not end in a file name.
    file_path insert_before_extension(std::u16string_view suffix) const;
    file_path insert_before_extension_ascii(std::string_view suffix) const {
        return insert_before_extension(platform::to_utf16(suffix));
    }
    file_path replace_extension(std::u16string_view extension) const; // with or without its dot

    file_path remove_extension() const;
    bool matches_extension(std::u16string_view extension) const; // ignores case

private:
    std::u16string text_;
};

constexpr bool is_path_separator(char16_t c) {
    return c == u'\\' || c == u'/';
}

// Compares ignoring the case of A to Z. Returns -1, 0 or 1.
int compare_paths_ignore_case(std::u16string_view a, std::u16string_view b);
inline bool paths_equal_ignore_case(std::u16string_view a, std::u16string_view b) {
    return compare_paths_ignore_case(a, b) == 0;
}

} // namespace halvesta
