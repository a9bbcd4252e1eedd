/*
 * Rebuilds a node from one row of the file journal. node_of decodes the row's local and server
 * columns, takes the pending details through a one-entry cache, and derives the state of each side
 * from the raw values. A side whose state comes out as none is then blanked, and a waiting local
 * change gets whatever it lacks. The cache makes a reader stateful, so one reader must not serve
 * two threads at once.
 */
#include "sync_engine/state/stores/journal_reader.h"

#include "sync_engine/base/numbers.h"
#include "sync_engine/base/request_guid.h"
#include "sync_engine/base/text.h"
#include "sync_engine/state/stores/block_list.h"

namespace halvesta {
namespace {

namespace column {
// The values are column positions, counted from 0 in the order that SELECT * yields, so a change
// to the table's column order has to be made here too.
enum : int {
    id,
    server_path,
    path_hash,
    pending_details,
    action_id,
    local_fj_hash,
    local_blocklist,
    local_url,
    local_size,
    local_mtime,
    local_ctime,
    local_dir,
    local_attrs,
    updated_fj_hash,
    updated_blocklist,
    updated_url,
    updated_size,
    updated_dir,
    updated_attrs,
};
} // namespace column

local_record local_side_of(const SQLStatement& row) {
    const std::int64_t size = row.ColumnInt64(column::local_size);
    return {.dir = static_cast<dir_flag>(row.ColumnInt(column::local_dir)),
            .url_index = row.ColumnInt(column::local_url),
            .size = size,
            .mtime = row.ColumnInt64(column::local_mtime),
            .ctime = row.ColumnInt64(column::local_ctime),
            .gcid = hex_decode(row.ColumnView(column::local_fj_hash)),
            .block_list = block_list_from_text(row.ColumnView(column::local_blocklist), size),
            .action_id = hex_decode(row.ColumnView(column::action_id))};
}

server_record server_side_of(const SQLStatement& row) {
    const std::int64_t size = row.ColumnInt64(column::updated_size);
    return {.dir = static_cast<dir_flag>(row.ColumnInt(column::updated_dir)),
            .url_index = row.ColumnInt(column::updated_url),
            .size = size,
            .gcid = hex_decode(row.ColumnView(column::updated_fj_hash)),
            .block_list = block_list_from_text(row.ColumnView(column::updated_blocklist), size)};
}

// A file's empty content id means that the side is unknown, but a directory's means removed, so
// the type is tested first. A file with an id is removed when its URL index is -1.
server_state server_state_of_row(const server_record& server) {
    if (server.dir == dir_flag::directory)
        return server.gcid.empty() ? server_state::removed : server_state::changed;
    if (server.gcid.empty()) return server_state::none;
    return server.url_index == removed_mark ? server_state::removed : server_state::changed;
}

// Adds what no change can be committed without, whoever has written its row.
void complete_change(local_record& local) {
    if (!local.details) local.details = pending_details{.dir = dir_flag::directory};
    if (local.action_id.empty()) local.action_id = make_request_guid();
}

local_state local_state_of_row(const local_record& local) {
    // The removed mark in the type column wins over pending details: a row that has both is
    // removed, not pending.
    if (local.dir == static_cast<dir_flag>(removed_mark)) return local_state::removed;
    if (local.details) return local_state::pending;
    return local.dir != dir_flag::file || !local.gcid.empty() ? local_state::synced : local_state::none;
}

} // namespace

file_node journal_reader::node_of(const SQLStatement& row) {
    file_node node{.path = utf8_to_wide(row.ColumnView(column::server_path)),
                   .local = local_side_of(row),
                   .server = server_side_of(row)};
    node.local.details = details_of(row.ColumnView(column::pending_details));
    // Needs the details set above, since their presence is what makes a row pending.
    node.local.state = local_state_of_row(node.local);
    node.server.state = server_state_of_row(node.server);
    // The columns of an unknown side are NULL, which reads as 0.
    if (node.local.state == local_state::none) node.local = {};
    if (node.server.state == server_state::none) node.server = {};
    if (node.local.is_waiting()) complete_change(node.local);
    return node;
}

std::optional<pending_details> journal_reader::details_of(std::string_view text) {
    if (text != last_text_) {
        last_text_ = text;
        last_details_.reset();
        // Text that cannot be parsed yields default details rather than none, so the row still
        // counts as having a pending change.
        if (!text.empty()) last_details_ = parse_pending_details(text).value_or(pending_details());
    }
    return last_details_;
}

} // namespace halvesta
