#pragma once

#include "sync_engine/state/stores/journal_rows.h"
#include "sync_engine/state/stores/store_sqlite.h"

#include <span>

namespace halvesta {

// "filecache.db": the journal, with one row for each known path, and a table of values that belong to it. A
// row has a local side, a server side and the pending details of a local change; a node's states follow from
// them.
//
// Each operation is one transaction and returns true if all of it is stored. An empty key fails. Only the
// `put` writers create rows; the others succeed without effect for a key that has none.
//
// A batch stops at the first row that fails and keeps those before it, if it can. After a failure `position`
// is the number of rows that are stored, so the caller can go on from there. After a success it is the
// position of the last row, or -1 if there is none.
class FileCacheSqlite final : public StoreSqlite {
public:
    FileCacheSqlite() : StoreSqlite("file_journal", store_error_code::cache_create) {}

    // Write the local side, except for its hashes. Pending details that are already stored are kept.
    bool put_local_entry(const local_row& row);
    bool put_local_entries(std::span<const local_row> rows, std::int32_t& position);
    bool set_local_hash(const hash_row& row);
    bool set_local_hashes(std::span<const hash_row> rows, std::int32_t& position);
    bool set_pending_details_batch(std::span<const pending_details_row> rows, std::int32_t& position);
    // Clear the pending details and the action id.
    bool clear_pending(const path_key& key);
    bool clear_pending_batch(std::span<const path_key> keys, std::int32_t& position);
    bool mark_local_removed(const removed_row& row);
    bool mark_local_removed_batch(std::span<const removed_row> rows, std::int32_t& position);
    bool clear_local_batch(std::span<const path_key> keys, std::int32_t& position);

    bool put_server_entries(std::span<const server_row> rows, std::int32_t& position);
    bool mark_server_removed_batch(std::span<const server_removed_row> rows, std::int32_t& position);
    bool clear_server(const path_key& key);
    bool clear_server_batch(std::span<const path_key> keys, std::int32_t& position);

    bool delete_entry(const path_key& key);
    bool delete_entries(std::span<const path_key> keys, std::int32_t& position);
    // Deletes all rows of the journal, and keeps the values.
    bool clear_journal();
    bool clear_all() override;

    // Appends the nodes of `count` rows from `offset` on, or of all those if `count` is negative. Returns
    // false if not all could be read; the others stay appended.
    bool read_journal(std::vector<file_node>& nodes, std::int32_t offset, std::int32_t count);
    // Returns the key of a path whose local side has this content and whose server side is empty. It reads
    // the whole journal.
    std::optional<path_key> find_unbound_by_hash(std::string_view gcid);

    // Adds all values to the map, the URLs too.
    bool read_config(string_map& values);
    // Stores a value; neither it nor its key may be empty.
    bool set_config(std::string_view key, std::string_view value);
    // Stores a URL under this prefix and its index. Fails if the index is taken or the URL is empty.
    static constexpr std::string_view url_key_prefix = "url_i";
    bool add_url(std::uint8_t index, std::string_view url);

private:
    int create_tables() override;
    int delete_journal_rows();

    // Both run one of the row writers below.
    template <class Row>
    using row_writer = int (FileCacheSqlite::*)(const Row&);
    template <class Row>
    bool write_one(store_error_code operation, row_writer<Row> writer, const Row& row);
    template <class Row>
    bool write_each(store_error_code operation, row_writer<Row> writer, std::span<const Row> rows,
                    std::int32_t& position);

    int write_local(const local_row& row);
    int write_local_hash(const hash_row& row);
    int write_pending_details(const pending_details_row& row);
    int write_local_removal(const removed_row& row);
    int write_server(const server_row& row);
    int write_server_removal(const server_removed_row& row);
    int erase_pending(const path_key& key);
    int erase_local(const path_key& key);
    int erase_server(const path_key& key);
    int erase_row(const path_key& key);

    // Runs a statement whose last parameter is the key.
    template <class... Values>
    int run_for_key(std::string_view sql, const path_key& key, const Values&... values);
};

} // namespace halvesta
