// The text of a profile file. For this layer's own sources only.
#pragma once

#include <span>
#include <string>
#include <string_view>
#include <vector>

namespace platform {

// A profile file's bytes, and what its lines mean. Setting a value leaves the bytes of all other lines alone.
class profile_text {
public:
    explicit profile_text(std::string bytes);

    struct line {
        enum {
            nothing, // blank, or a comment
            section,
            entry, // "name=value"
            loose, // any other text, which is the name
        } kind;
        std::string name; // without blanks around it, like the value
        std::string value;
        std::size_t begin; // among the bytes
        std::size_t end;   // before the line break
    };
    const std::vector<line>& lines() const { return lines_; }

    // A section's head and the lines up to the next section; empty when there is no such section.
    std::span<const line> find_section(std::string_view name) const;
    const line* find(std::string_view section, std::string_view key) const;

    // The bytes with one value set.
    std::string with(std::string_view section, std::string_view key, std::string_view value) const;
    const std::string& bytes() const { return bytes_; }

private:
    void add_line(std::size_t begin, std::size_t end);
    std::string encode(std::string_view text) const;

    std::string bytes_;
    bool wide_; // UTF-16, as the bytes FF FE at the start say
    std::string_view line_break_ = "\r\n";
    std::vector<line> lines_;
};

} // namespace platform
