// Sizes as people read them.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

namespace plugin_support {

struct size_unit {
    std::string_view name; // "B", "KB", "MB" or "GB"
    int shift;             // the unit has 2 to this power bytes
};

// Returns the unit in which to show a size. Each begins at 1000 of the one before.
size_unit unit_of_size(std::uint64_t bytes);

// Returns "999B", "0.98KB" or "5.50GB", with the separator before the unit.
std::string size_text(std::uint64_t bytes, std::string_view separator = {});

} // namespace plugin_support
