#include "sync_engine/state/stores/filecache.h"

#include "plugin_support/base/assertion.h"
#include "sync_engine/base/numbers.h"
#include "sync_engine/base/text.h"
#include "sync_engine/state/stores/block_list.h"
#include "sync_engine/state/stores/journal_reader.h"

namespace halvesta {
namespace {

using code = store_error_code;
using text = std::optional<std::string>;
using number = std::optional<std::int64_t>;

constexpr std::string_view recorded_version_key = "root_version";
constexpr std::string_view known_version_key = "known_version";

// The columns of each side. All are NULL for a side of which nothing is known.
struct local_columns {
    text pending_details, action_id, gcid, block_list;
    number url, size, mtime, ctime, dir;
};
struct server_columns {
    text gcid, block_list;
    number url, size, dir;
    text attributes;
};

number stored(dir_flag dir) {
    return static_cast<std::uint8_t>(dir);
}

// Returns the synced version of a file that may still be that, with a time that no file has. So the next
// start finds it changed again, and in the same doubt.
local_record synced_version_of(const local_record& local) {
    return {.state = local_state::synced,
            .dir = local.dir,
            .url_index = local.url_index,
            .size = local.size,
            .ctime = local.ctime,
            .gcid = local.details->old_gcid};
}

local_columns columns_of(const local_record& local) {
    if (local.state == local_state::none) return {};
    if (local.may_be_synced()) return columns_of(synced_version_of(local));
    local_columns columns{.action_id = hex_encode(local.action_id)};
    if (local.details) columns.pending_details = make_pending_details(*local.details);
    if (local.state == local_state::removed) {
        columns.url = columns.size = columns.mtime = columns.ctime = columns.dir = removed_mark;
        return columns;
    }
    columns.gcid = hex_encode(local.gcid);
    columns.block_list = block_list_to_text(local.block_list);
    columns.url = local.url_index;
    columns.size = local.size;
    columns.mtime = local.mtime;
    columns.ctime = local.ctime;
    columns.dir = stored(local.dir);
    return columns;
}

server_columns columns_of(const server_record& server) {
    if (server.state == server_state::none) return {};
    const bool is_removed = server.state == server_state::removed;
    return {.gcid = is_removed && server.dir == dir_flag::directory ? "" : hex_encode(server.gcid),
            .block_list = block_list_to_text(server.block_list),
            .url = is_removed ? removed_mark : server.url_index,
            .size = is_removed ? removed_mark : server.size,
            .dir = stored(server.dir),
            .attributes = "{}"};
}

// Returns -1 if there is none.
std::int32_t version_in(const string_map& values, std::string_view key) {
    std::int32_t version;
    const auto found = values.find(key);
    return found != values.end() && string_to_int(found->second, version) ? version : -1;
}

// Returns true if an earlier version of the program has written last: it stores no known version.
bool has_old_keys(const string_map& values) {
    const std::int32_t known = version_in(values, known_version_key);
    return known < 0 || known < version_in(values, recorded_version_key);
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

bool FileCacheSqlite::write_nodes(std::span<const file_node* const> nodes, code operation,
                                  std::optional<std::int32_t> root_version) {
    const bool is_stored = in_transaction(operation, [&] {
        if (!are_keys_new_)
            if (const int result = renew_keys()) return result;
        for (const file_node* node : nodes)
            if (const int result = write_node(*node)) return result;
        return root_version ? write_versions({*root_version, *root_version}) : SQLITE_OK;
    });
    are_keys_new_ |= is_stored;
    return is_stored;
}

// Paths of one new key have had one old key, too. So rows get into each other's way only if they are of the
// same path, and then the one with the old key was written last.
int FileCacheSqlite::renew_keys() {
    string_map values;
    if (const int result = read_config_rows(values)) return result;
    if (!has_old_keys(values)) return SQLITE_OK;
    std::vector<std::pair<std::int64_t, std::string>> renewed;
    const auto compare = [&](const SQLStatement& row) {
        std::string key = hex_encode(make_path_key(utf8_to_wide(row.ColumnView(1))).bytes());
        if (key != row.ColumnView(2)) renewed.emplace_back(row.ColumnInt64(0), std::move(key));
    };
    if (const int result = query("SELECT id, server_path, path_hash FROM file_journal", compare))
        return result;
    for (const auto& [id, key] : renewed)
        if (const int result = run("UPDATE OR REPLACE file_journal SET path_hash=? WHERE id=?", key, id))
            return result;
    return write_versions(versions_in(values));
}

int FileCacheSqlite::write_versions(const root_versions& versions) {
    const int result = write_config_row(recorded_version_key, std::to_string(versions.recorded));
    return result == SQLITE_OK ? write_config_row(known_version_key, std::to_string(versions.known)) : result;
}

root_versions FileCacheSqlite::versions_in(const string_map& values) {
    const std::int32_t recorded = std::max(version_in(values, recorded_version_key), 0);
    return has_old_keys(values) ? root_versions{0, recorded}
                                : root_versions{recorded, version_in(values, known_version_key)};
}

int FileCacheSqlite::write_node(const file_node& node) {
    return node.is_empty() ? run("DELETE FROM file_journal WHERE path_hash =?", hex_encode(node.key.bytes()))
                           : write_row(node);
}

int FileCacheSqlite::write_row(const file_node& node) {
    debug_assert(node.key == make_path_key(node.path));
    const local_columns local = columns_of(node.local);
    const server_columns server = columns_of(node.server);
    return run(
        "INSERT INTO file_journal (server_path, path_hash, pending_details, action_id, local_fj_hash, "
        "local_blocklist, local_url, local_size, local_mtime, local_ctime, local_dir, updated_fj_hash, "
        "updated_blocklist, updated_url, updated_size, updated_dir, updated_attrs) "
        "VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?) "
        "ON CONFLICT (path_hash) DO UPDATE SET server_path=excluded.server_path, "
        "pending_details=excluded.pending_details, action_id=excluded.action_id, "
        "local_fj_hash=excluded.local_fj_hash, local_blocklist=excluded.local_blocklist, "
        "local_url=excluded.local_url, local_size=excluded.local_size, "
        "local_mtime=excluded.local_mtime, local_ctime=excluded.local_ctime, "
        "local_dir=excluded.local_dir, updated_fj_hash=excluded.updated_fj_hash, "
        "updated_blocklist=excluded.updated_blocklist, updated_url=excluded.updated_url, "
        "updated_size=excluded.updated_size, updated_dir=excluded.updated_dir, "
        "updated_attrs=excluded.updated_attrs",
        platform::to_utf8(node.path), hex_encode(node.key.bytes()), local.pending_details, local.action_id,
        local.gcid, local.block_list, local.url, local.size, local.mtime, local.ctime, local.dir, server.gcid,
        server.block_list, server.url, server.size, server.dir, server.attributes);
}

int FileCacheSqlite::delete_journal_rows() {
    return exec({"DELETE FROM block_cache", "DELETE FROM block_ref", "DELETE FROM file_journal"});
}

bool FileCacheSqlite::clear_journal() {
    return in_transaction(code::cache_clear, [&] {
        if (const int result = delete_journal_rows()) return result;
        if (const int result = run("DELETE FROM config WHERE key=?", sent_changes_key)) return result;
        return write_versions({});
    });
}

bool FileCacheSqlite::clear_all() {
    return in_transaction(code::cache_clear, [&] {
        const int result = exec({"DELETE FROM config"});
        return result == SQLITE_OK ? delete_journal_rows() : result;
    });
}

bool FileCacheSqlite::read_journal(std::vector<file_node>& nodes, std::int64_t& last_id, std::int32_t count) {
    journal_reader reader;
    const auto append = [&](const SQLStatement& row) {
        last_id = row.ColumnInt64(0);
        nodes.push_back(reader.node_of(row));
    };
    return succeeded(query("SELECT * FROM file_journal WHERE id > ? ORDER BY id LIMIT ?", append,
                           std::int64_t{last_id}, count),
                     code::read_journal);
}

bool FileCacheSqlite::is_journal_empty() {
    bool is_empty = true;
    const auto found = [&](const SQLStatement&) { is_empty = false; };
    return succeeded(query("SELECT id FROM file_journal LIMIT 1", found), code::read_journal) && is_empty;
}

bool FileCacheSqlite::read_config(string_map& values) {
    const bool is_read = succeeded(read_config_rows(values), code::read_config);
    are_keys_new_ = is_read && !has_old_keys(values);
    return is_read;
}

bool FileCacheSqlite::set_config(std::string_view key, std::string_view value) {
    return !value.empty() && succeeded(write_config_row(key, value), code::set_config);
}

bool FileCacheSqlite::add_url(std::uint8_t index, std::string_view url) {
    const std::string key = std::string(url_key_prefix) + std::to_string(index);
    return !url.empty() && succeeded(run(insert_config_row, key, blob{url}), code::add_url);
}

} // namespace halvesta
