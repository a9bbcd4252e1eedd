// Parsing and editing a profile file's text. Private to the platform layer.
#pragma once

#include <span>
#include <string>
#include <string_view>
#include <vector>

namespace platform {

// A profile file's bytes and its parsed lines. Setting a value preserves the bytes of all other lines.
class profile_text {
public:
    explicit profile_text(std::string bytes);

    struct line {
        enum {
            nothing, // blank, or a comment
            section,
            entry, // "name=value"
            loose, // any other text, stored as the name
        } kind;
        std::string name; // trimmed, like the value
        std::string value;
        std::size_t begin; // a byte offset
        std::size_t end;   // before the line break
    };
    const std::vector<line>& lines() const { return lines_; }

    // Returns a section's header line and the lines up to the next section; empty if there is no such
    // section.
    std::span<const line> find_section(std::string_view name) const;
    const line* find(std::string_view section, std::string_view key) const;

    // Returns the file's bytes with one value set.
    std::string with(std::string_view section, std::string_view key, std::string_view value) const;
    const std::string& bytes() const { return bytes_; }

private:
    void add_line(std::size_t begin, std::size_t end);
    std::string encode(std::string_view text) const;

    std::string bytes_;
    bool wide_; // UTF-16: the file starts with FF FE
    std::string_view line_break_ = "\r\n";
    std::vector<line> lines_;
};

} // namespace platform
