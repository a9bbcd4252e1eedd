// Profile (INI) files: sections of "key=value" lines, which people and other programs read and write, too.
//
// Names match in any case of A to Z. Blanks around names and values mean nothing, and neither do lines that
// begin with ";". Where a name occurs twice, the first one counts. A file is UTF-8, or UTF-16 when it begins
// with the bytes FF FE, and stays what it is.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace platform {

// The names of the sections, in the order of the file. A missing file has none.
std::vector<std::string> profile_sections(std::string_view path);

// The lines of a section, each as "key=value", or as it stands when it has no "=".
std::vector<std::string> profile_section(std::string_view path, std::string_view section);

// The value of a key, without the quotes around it. Empty text is a value, a missing key gives nothing. What
// is longer than max_length bytes is cut, between two characters.
std::optional<std::string> read_profile(std::string_view path, std::string_view section, std::string_view key,
                                        std::size_t max_length = std::string::npos);

// The number that the value begins with, 0 when it begins with none.
std::int32_t read_profile_int(std::string_view path, std::string_view section, std::string_view key,
                              std::int32_t if_missing);

// Sets the value of a key and leaves the rest of the file as it is. File, section and key are made when they
// are missing; the folder must be there. Whoever reads meanwhile sees the old file or the new one, whole. A
// line break in a name or value is an invalid_parameter.
bool write_profile(std::string_view path, std::string_view section, std::string_view key,
                   std::string_view value);

} // namespace platform
