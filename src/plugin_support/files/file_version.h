// Reads the version stored in a program or library file. Returns false if it has none.
#pragma once

#include "plugin_support/com/module.h"

namespace plugin_support {

inline bool file_version(std::string_view path, std::uint16_t& major, std::uint16_t& minor,
                         std::uint16_t& build, std::uint16_t& revision) {
    return file_version_numbers(path, major, minor, build, revision);
}

// Returns the version as "1.0.0.1", or an empty string if the file has none.
std::string file_version_string(std::string_view path);
inline std::string get_file_version_text(std::string_view path) {
    return file_version_string(path);
}

} // namespace plugin_support
