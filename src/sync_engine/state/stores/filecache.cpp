#include "sync_engine/state/stores/filecache.h"

#include "sync_engine/base/numbers.h"
#include "sync_engine/state/stores/block_list.h"
#include "sync_engine/state/stores/journal_reader.h"

namespace halvesta {
namespace {

using code = store_error_code;
using self = FileCacheSqlite;

constexpr std::string_view no_attributes = "{}";
constexpr std::string_view set_server_side =
    "UPDATE file_journal SET updated_fj_hash=?, updated_blocklist=?, updated_url=?, updated_size=?, "
    "updated_dir=?, updated_attrs=? WHERE path_hash=?";

std::int64_t stored(dir_flag dir) {
    return static_cast<std::uint8_t>(dir);
}

} // namespace

// The tables block_cache and block_ref are part of the format, and stay empty.
int FileCacheSqlite::create_tables() {
    return exec({
        create_config_table,
        "CREATE TABLE block_cache (  id INTEGER PRIMARY KEY AUTOINCREMENT NOT NULL,  hash TEXT NOT NULL "
        "UNIQUE)",
        "CREATE INDEX hash  ON block_cache (hash)",
        "CREATE TABLE block_ref (  hash_id INTEGER NOT NULL,  fj_id INTEGER NOT NULL,  how INTEGER NOT NULL,"
        "  PRIMARY KEY (hash_id, fj_id, how))",
        "CREATE INDEX hash_id  ON block_ref (hash_id)",
        "CREATE TABLE file_journal (  id INTEGER PRIMARY KEY NOT NULL,  server_path TEXT NOT NULL,"
        "  path_hash TEXT NOT NULL UNIQUE,  pending_details TEXT,  action_id TEXT,"
        "  local_fj_hash TEXT,  local_blocklist TEXT,  local_url INTEGER,  local_size INTEGER,"
        "  local_mtime INTEGER,  local_ctime INTEGER,  local_dir INTEGER,  local_attrs TEXT,"
        "  updated_fj_hash TEXT,  updated_blocklist TEXT,  updated_url INTEGER,  updated_size INTEGER,"
        "  updated_dir INTEGER,  updated_attrs TEXT)",
        "CREATE INDEX ph  ON file_journal (path_hash)",
    });
}

template <class Row>
bool FileCacheSqlite::write_one(code operation, row_writer<Row> writer, const Row& row) {
    return in_transaction(operation, [&] { return (this->*writer)(row); });
}

template <class Row>
bool FileCacheSqlite::write_each(code operation, row_writer<Row> writer, std::span<const Row> rows,
                                 std::int32_t& position) {
    return write_batch(operation, rows.size(), position,
                       [&](std::size_t i) { return (this->*writer)(rows[i]); });
}

template <class... Values>
int FileCacheSqlite::run_for_key(std::string_view sql, const path_key& key, const Values&... values) {
    return key.empty() ? refused : run(sql, values..., hex_encode(key));
}

int FileCacheSqlite::write_local(const local_row& row) {
    if (row.key.empty()) return refused;
    const std::string key = hex_encode(row.key);
    std::optional<std::int64_t> id;
    std::string stored_details;
    const auto keep = [&](const SQLStatement& found) {
        id = found.ColumnInt64(0);
        stored_details = found.ColumnText(1);
    };
    if (const int result = query("SELECT id, pending_details FROM file_journal WHERE path_hash=?", keep, key))
        return result;
    if (!id)
        return run("INSERT INTO file_journal (server_path, path_hash, pending_details, action_id, local_url, "
                   "local_size, local_mtime, local_ctime, local_dir) VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?)",
                   row.server_path, key, row.pending_details, hex_encode(row.action_id), row.url_index,
                   row.size, row.mtime, row.ctime, stored(row.dir));
    return run("UPDATE file_journal SET pending_details=?, action_id=?, local_url=?, local_size=?, "
               "local_mtime=?, local_ctime=?, local_dir=? WHERE id=?",
               stored_details.empty() ? row.pending_details : stored_details, hex_encode(row.action_id),
               row.url_index, row.size, row.mtime, row.ctime, stored(row.dir), *id);
}

int FileCacheSqlite::write_local_hash(const hash_row& row) {
    return run_for_key("UPDATE file_journal SET local_fj_hash=?, local_blocklist=? WHERE path_hash=?",
                       row.key, hex_encode(row.gcid), block_list_to_text(row.block_list));
}

int FileCacheSqlite::write_pending_details(const pending_details_row& row) {
    return run_for_key("UPDATE file_journal SET pending_details =? WHERE path_hash=?", row.key,
                       row.pending_details);
}

int FileCacheSqlite::write_local_removal(const removed_row& row) {
    return run_for_key("UPDATE file_journal SET pending_details=?, action_id=?, local_fj_hash=?, "
                       "local_blocklist=?, local_url=?, local_size=?, local_mtime=?, local_ctime=?, "
                       "local_dir=? WHERE path_hash=?",
                       row.key, row.pending_details, hex_encode(row.action_id), nullptr, nullptr,
                       removed_mark, removed_mark, removed_mark, removed_mark, removed_mark);
}

int FileCacheSqlite::write_server(const server_row& row) {
    if (row.key.empty()) return refused;
    const std::string key = hex_encode(row.key);
    std::optional<std::int64_t> id;
    const auto keep = [&](const SQLStatement& found) { id = found.ColumnInt64(0); };
    if (const int result = query("SELECT id FROM file_journal WHERE path_hash=?", keep, key)) return result;
    if (!id)
        return run("INSERT INTO file_journal (server_path, path_hash, updated_fj_hash, updated_url, "
                   "updated_size, updated_dir, updated_attrs) VALUES (?, ?, ?, ?, ?, ?, ?)",
                   row.server_path, key, hex_encode(row.gcid), row.url_index, row.size, stored(row.dir),
                   no_attributes);
    return run("UPDATE file_journal SET updated_fj_hash=?, updated_url=?, updated_size=?, updated_dir=?, "
               "updated_attrs=? WHERE id=?",
               hex_encode(row.gcid), row.url_index, row.size, stored(row.dir), no_attributes, *id);
}

int FileCacheSqlite::write_server_removal(const server_removed_row& row) {
    return run_for_key(set_server_side, row.key, hex_encode(row.gcid), std::string_view(), removed_mark,
                       removed_mark, stored(row.dir), no_attributes);
}

int FileCacheSqlite::erase_pending(const path_key& key) {
    return run_for_key("UPDATE file_journal SET pending_details=?, action_id=? WHERE path_hash=?", key,
                       nullptr, nullptr);
}

int FileCacheSqlite::erase_local(const path_key& key) {
    return run_for_key("UPDATE file_journal SET pending_details=?, action_id=?, local_fj_hash=?, "
                       "local_blocklist=?, local_url=?, local_size=?, local_mtime=?, local_ctime=?, "
                       "local_dir=?, local_attrs=? WHERE path_hash=?",
                       key, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr,
                       nullptr);
}

int FileCacheSqlite::erase_server(const path_key& key) {
    return run_for_key(set_server_side, key, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr);
}

int FileCacheSqlite::erase_row(const path_key& key) {
    return run_for_key("DELETE FROM file_journal WHERE path_hash =?", key);
}

bool FileCacheSqlite::put_local_entry(const local_row& row) {
    return write_one(code::put_local_entry, &self::write_local, row);
}

bool FileCacheSqlite::put_local_entries(std::span<const local_row> rows, std::int32_t& position) {
    return write_each(code::put_local_entries, &self::write_local, rows, position);
}

bool FileCacheSqlite::set_local_hash(const hash_row& row) {
    return write_one(code::set_local_hash, &self::write_local_hash, row);
}

bool FileCacheSqlite::set_local_hashes(std::span<const hash_row> rows, std::int32_t& position) {
    return write_each(code::set_local_hashes, &self::write_local_hash, rows, position);
}

bool FileCacheSqlite::set_pending_details_batch(std::span<const pending_details_row> rows,
                                                std::int32_t& position) {
    return write_each(code::set_pending_details_batch, &self::write_pending_details, rows, position);
}

bool FileCacheSqlite::clear_pending(const path_key& key) {
    return write_one(code::clear_pending, &self::erase_pending, key);
}

bool FileCacheSqlite::clear_pending_batch(std::span<const path_key> keys, std::int32_t& position) {
    return write_each(code::clear_pending_batch, &self::erase_pending, keys, position);
}

bool FileCacheSqlite::mark_local_removed(const removed_row& row) {
    return write_one(code::mark_local_removed, &self::write_local_removal, row);
}

bool FileCacheSqlite::mark_local_removed_batch(std::span<const removed_row> rows, std::int32_t& position) {
    return write_each(code::mark_local_removed_batch, &self::write_local_removal, rows, position);
}

bool FileCacheSqlite::clear_local_batch(std::span<const path_key> keys, std::int32_t& position) {
    return write_each(code::clear_local_batch, &self::erase_local, keys, position);
}

bool FileCacheSqlite::put_server_entries(std::span<const server_row> rows, std::int32_t& position) {
    return write_each(code::put_server_entries, &self::write_server, rows, position);
}

bool FileCacheSqlite::mark_server_removed_batch(std::span<const server_removed_row> rows,
                                                std::int32_t& position) {
    return write_each(code::mark_server_removed_batch, &self::write_server_removal, rows, position);
}

bool FileCacheSqlite::clear_server(const path_key& key) {
    return write_one(code::clear_server, &self::erase_server, key);
}

bool FileCacheSqlite::clear_server_batch(std::span<const path_key> keys, std::int32_t& position) {
    return write_each(code::clear_server_batch, &self::erase_server, keys, position);
}

bool FileCacheSqlite::delete_entry(const path_key& key) {
    return write_one(code::delete_entry, &self::erase_row, key);
}

bool FileCacheSqlite::delete_entries(std::span<const path_key> keys, std::int32_t& position) {
    return write_each(code::delete_entries, &self::erase_row, keys, position);
}

int FileCacheSqlite::delete_journal_rows() {
    return exec({"DELETE FROM block_cache", "DELETE FROM block_ref", "DELETE FROM file_journal"});
}

bool FileCacheSqlite::clear_journal() {
    return in_transaction(code::cache_clear, [&] { return delete_journal_rows(); });
}

bool FileCacheSqlite::clear_all() {
    return in_transaction(code::cache_clear, [&] {
        const int result = exec({"DELETE FROM config"});
        return result == SQLITE_OK ? delete_journal_rows() : result;
    });
}

bool FileCacheSqlite::read_journal(std::vector<file_node>& nodes, std::int32_t offset, std::int32_t count) {
    if (offset < 0) return false;
    journal_reader reader;
    const auto append = [&](const SQLStatement& row) { nodes.push_back(reader.node_of(row)); };
    return succeeded(query("SELECT * FROM file_journal LIMIT ?,?", append, offset, std::max(count, -1)),
                     code::read_journal);
}

std::optional<path_key> FileCacheSqlite::find_unbound_by_hash(std::string_view gcid) {
    if (gcid.empty()) return std::nullopt;
    std::optional<path_key> key;
    const auto keep = [&](const SQLStatement& row) { key = hex_decode(row.ColumnText(0)); };
    const int result =
        query("SELECT path_hash FROM file_journal where local_fj_hash =? and updated_fj_hash is "
              "null and (updated_dir = -1 or updated_dir is null) limit 0,1",
              keep, hex_encode(gcid));
    return succeeded(result, code::find_unbound_by_hash) ? key : std::nullopt;
}

bool FileCacheSqlite::read_config(string_map& values) {
    return succeeded(read_config_rows(values), code::read_config);
}

bool FileCacheSqlite::set_config(std::string_view key, std::string_view value) {
    return !value.empty() && succeeded(write_config_row(key, value), code::set_config);
}

bool FileCacheSqlite::add_url(std::uint8_t index, std::string_view url) {
    const std::string key = std::string(url_key_prefix) + std::to_string(index);
    return !url.empty() && succeeded(run(insert_config_row, key, blob{url}), code::add_url);
}

} // namespace halvesta
