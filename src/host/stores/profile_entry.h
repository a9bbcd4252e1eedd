#pragma once

#include <string_view>

namespace pindrel {

// A line of a profile file, split at its first "=". Without one, the line is both key and value.
struct profile_entry {
    explicit profile_entry(std::string_view line)
        : key(line.substr(0, line.find('='))), value(line.substr(line.find('=') + 1)) {}

    std::string_view key;
    std::string_view value;
};

} // namespace pindrel
