// The version stored in a program or library file.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

namespace plugin_support {

// Returns false, leaving the numbers unchanged, if the file has no version.
bool file_version(std::string_view path, std::uint16_t& major, std::uint16_t& minor, std::uint16_t& build,
                  std::uint16_t& revision);

// Returns the version as "1.0.0.1", or an empty string if the file has none.
std::string file_version_string(std::string_view path);
inline std::string get_file_version_text(std::string_view path) {
    return file_version_string(path);
}

} // namespace plugin_support
