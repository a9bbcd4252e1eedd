// What the service holds of a path whose local change is not committed yet. The journal stores it as JSON:
//
//     {"is_dir" : "0", "old_gcid" : "<40 hexadecimal digits, or nothing>"}
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

namespace halvesta {

enum class dir_flag : std::uint8_t { file = 0, directory = 1, unknown = 255 };

struct pending_details {
    std::string old_gcid; // raw bytes; empty if it holds nothing, as far as is known
    dir_flag dir = dir_flag::file;

    auto operator<=>(const pending_details&) const = default;
};

std::string make_pending_details(const pending_details& details);

// Returns nullopt unless the text is a JSON object. A member that is missing or malformed keeps its default.
std::optional<pending_details> parse_pending_details(std::string_view text);

} // namespace halvesta
