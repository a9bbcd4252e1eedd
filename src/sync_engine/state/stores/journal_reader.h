// Turning the journal's rows into nodes. States are not stored; they follow from the other columns.
#pragma once

#include "sync_engine/base/sql/sql_statement.h"
#include "sync_engine/state/tree/file_node.h"

namespace halvesta {

// What the numbers of a removed side are set to.
inline constexpr std::int32_t removed_mark = -1;

class journal_reader {
public:
    // Returns the node of the current row of "SELECT * FROM file_journal".
    file_node node_of(const SQLStatement& row);

private:
    std::optional<pending_details> details_of(std::string_view text);

    // Parsing costs more than reading a row, and all new files have the same details.
    std::string last_text_;
    std::optional<pending_details> last_details_;
};

} // namespace halvesta
