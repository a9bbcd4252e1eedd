// Profile (INI) files: sections of "key=value" lines, which users and other programs also read and write.
//
// Names match ignoring the case of A to Z. Blanks around names and values are ignored, as are lines that
// begin with ";". If a name occurs twice, the first one wins. A file is UTF-8, or UTF-16 if it begins with
// the bytes FF FE, and keeps its encoding when written.
#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

namespace platform {

// Returns the section names in file order; none if the file is missing.
std::vector<std::string> profile_sections(std::string_view path);

// Returns the lines of a section, each as "key=value", or unchanged if it has no "=".
std::vector<std::string> profile_section(std::string_view path, std::string_view section);

// Returns a key's value without its surrounding quotes, or nullopt if the key is missing; an empty value is
// still a value. It is truncated to max_length bytes, at a character boundary.
std::optional<std::string> read_profile(std::string_view path, std::string_view section, std::string_view key,
                                        std::size_t max_length = std::string::npos);

// Returns the number that the value begins with, or 0 if it does not begin with one.
std::int32_t read_profile_int(std::string_view path, std::string_view section, std::string_view key,
                              std::int32_t if_missing);

// Sets a key's value and preserves the rest of the file. A missing file, section or key is created; the
// folder must exist. The update is atomic: a concurrent reader sees the old file or the new one. A line break
// in a name or value fails with invalid_parameter.
bool write_profile(std::string_view path, std::string_view section, std::string_view key,
                   std::string_view value);

// Sets several keys of a section in one such update.
struct profile_value {
    std::string_view key, value;
};
bool write_profile(std::string_view path, std::string_view section, std::span<const profile_value> values);

// Returns the line of a key, with its line break, for a profile that is written as a whole. A value ends at
// its first line break, so it never sets another key.
std::string profile_line(std::string_view key, std::string_view value);

} // namespace platform
