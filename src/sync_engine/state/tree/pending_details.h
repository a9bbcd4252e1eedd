// What a path was before a local change that is not committed yet. Nodes and the journal hold it as JSON:
//
//     {"is_dir" : "0", "old_gcid" : "<40 hexadecimal digits, or nothing>"}
#pragma once

#include "sync_engine/state/tree/file_node.h"

#include <optional>
#include <string>
#include <string_view>

namespace halvesta {

struct pending_details {
    std::string old_gcid; // raw bytes; empty if there was no content
    dir_flag dir = dir_flag::file;
};

// Returns nullopt unless the text is a JSON object. A member that is missing or malformed keeps its default.
std::optional<pending_details> parse_pending_details(std::string_view text);

} // namespace halvesta
