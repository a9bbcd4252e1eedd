// Looking at the stores' files from outside, and spoiling them.
#pragma once

#include "support/running_program.h"
#include "sync_engine/state/tree/file_node.h"

#include <filesystem>
#include <fstream>

namespace halvesta {

// Runs SQL, which must have no double quote, in the sqlite3 program. Returns what that prints, errors too.
inline std::string run_sqlite3(const std::filesystem::path& file, const std::string& sql) {
    running_program program("sqlite3 -batch -init /dev/null '" + file.string() + "' \"" + sql + "\" 2>&1");
    std::string output;
    for (std::string line; !(line = program.find_line("")).empty();) output += line;
    return output;
}

// Overwrites the page at which a table or index begins.
inline void damage_table(const std::filesystem::path& file, const std::string& name) {
    const std::string offset = run_sqlite3(
        file,
        "SELECT (rootpage - 1) * page_size FROM sqlite_master, pragma_page_size WHERE name = '" + name + "'");
    std::fstream(file, std::ios::in | std::ios::out).seekp(std::stol(offset)) << std::string(512, 'x');
}

// Returns new files "/N", from N = first on.
inline std::vector<file_node> numbered_nodes(int first, int count) {
    std::vector<file_node> nodes;
    for (int i = first; i < first + count; ++i) {
        const std::u16string path = u'/' + platform::to_utf16(std::to_string(i));
        nodes.push_back({.key = make_path_key(path),
                         .path = path,
                         .local = {.state = local_state::pending,
                                   .dir = dir_flag::file,
                                   .action_id = "action",
                                   .details = pending_details()}});
    }
    return nodes;
}

inline std::vector<const file_node*> pointers(const std::vector<file_node>& nodes) {
    std::vector<const file_node*> all;
    for (const file_node& node : nodes) all.push_back(&node);
    return all;
}

} // namespace halvesta
