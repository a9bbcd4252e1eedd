// Turning the journal's rows into nodes. States are not stored; they follow from the other columns.
#pragma once

#include "sync_engine/base/sql_statement.h"
#include "sync_engine/state/tree/file_node.h"

namespace halvesta {

// What the numbers of a removed side are set to.
inline constexpr std::int32_t removed_mark = -1;

class journal_reader {
public:
    // Returns the node of the current row of "SELECT * FROM file_journal".
    file_node node_of(const SQLStatement& row);

private:
    local_state local_state_of_row(const local_record& local);

    // Parsing costs more than reading a row, and all new files have the same details.
    std::string last_details_;
    local_state last_state_ = local_state::none;
};

} // namespace halvesta
