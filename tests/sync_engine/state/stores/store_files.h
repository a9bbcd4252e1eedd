// Looking at the stores' files from outside, and spoiling them.
#pragma once

#include "support/running_program.h"
#include "sync_engine/state/stores/journal_rows.h"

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

// Returns the rows of new files, "/N" with the key "N", from N = first on.
inline std::vector<local_row> numbered_rows(int first, int count) {
    std::vector<local_row> rows;
    for (int i = first; i < first + count; ++i)
        rows.push_back(
            {.server_path = '/' + std::to_string(i), .key = std::to_string(i), .pending_details = "{}"});
    return rows;
}

} // namespace halvesta
