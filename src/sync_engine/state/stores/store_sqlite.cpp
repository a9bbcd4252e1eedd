#include "sync_engine/state/stores/store_sqlite.h"

#include "platform/debug_text.h"
#include "platform/files/file.h"
#include "sync_engine/base/files/file_util.h"
#include "sync_engine/base/sql/sql_transaction.h"
#include "sync_engine/state/account_files.h"
#include "sync_engine/state/file_errors.h"

namespace halvesta {
namespace {

// Files of another version are refused, not converted, so raising this number shuts out the stores
// already on disk.
constexpr std::int32_t schema_version = 1;

bool is_damage(int result) {
    return result == SQLITE_CORRUPT || result == SQLITE_NOTADB;
}

// A statement that is still in use keeps the file open, and locked.
bool has_statements(sqlite3* database) {
    return database && sqlite3_next_stmt(database, nullptr);
}

file_path journal_of(const file_path& store) {
    return file_path(store.text() + u"-journal");
}

} // namespace

// Has to come before open. While the store is open the path must stay the same, because close
// renames a damaged file by it.
void StoreSqlite::set_path(file_path path, store_owner* owner) {
    path_ = std::move(path);
    owner_ = owner;
}

bool StoreSqlite::open() {
    if (db_) return true;
    if (succeeded(connect(), store_error_code::uncounted) && prepare_schema()) return true;
    close();
    return false;
}

int StoreSqlite::connect() {
    if (const int result = open_sqlite_database(path_.text(), &db_)) return result;
    // A new file is still empty, and SQLite gives a new journal the permissions of its database.
    make_private(path_.utf8());
    make_private(journal_of(path_).utf8());
    statement_cache_.emplace(db_);
    for (const char* pragma : {"PRAGMA locking_mode = EXCLUSIVE", "PRAGMA cache_size = 8000",
                               "PRAGMA synchronous = OFF", "PRAGMA temp_store = MEMORY"})
        if (const int result = exec({pragma}); is_damage(result))
            return result; // the store works without them
    return SQLITE_OK;
}

bool StoreSqlite::prepare_schema() {
    // Locks are kept until the close. Two processes that had both only read would keep each other from
    // writing.
    SQLTransaction transaction(db_);
    if (!succeeded(transaction.Begin("BEGIN EXCLUSIVE"), store_error_code::uncounted)) return false;
    const bool is_new = !sql_table_exists(db_, {}, key_table_);
    int result = is_new ? create() : check_version();
    if (result == SQLITE_OK) result = transaction.Commit();
    return succeeded(result, is_new ? create_error_ : store_error_code::uncounted);
}

int StoreSqlite::create() {
    if (const int result = create_tables()) return result;
    return exec({("PRAGMA user_version = " + std::to_string(schema_version)).c_str()});
}

int StoreSqlite::check_version() {
    std::int32_t version = 0;
    const int result =
        query("PRAGMA user_version", [&](const SQLStatement& row) { version = row.ColumnInt(0); });
    if (result != SQLITE_OK || version == schema_version) return result;
    platform::write_debug_text(path_.utf8() + " has the unknown schema version " + std::to_string(version));
    return refused;
}

bool StoreSqlite::close() {
    // Prepared statements go first: sqlite3_close fails with SQLITE_BUSY while one remains.
    // Closing a null handle does nothing and gives SQLITE_OK, so a repeated close succeeds too.
    statement_cache_.reset();
    debug_assert(!has_statements(db_));
    const bool closed = sqlite3_close(std::exchange(db_, nullptr)) == SQLITE_OK;
    if (std::exchange(damaged_, false)) {
        const std::string name = path_.utf8();
        if (!platform::move_file(name, name + ".bad", platform::if_exists::replace))
            log_file_error("set aside the damaged store", name);
    }
    return closed;
}

bool StoreSqlite::remove_files() {
    damaged_ = false; // nothing is to be kept
    // The journal goes before the database, since SQLite could roll a leftover journal back into a
    // new file of the same name.
    return close() && file_util::shell_delete(journal_of(path_), false) &&
           file_util::shell_delete(path_, false);
}

int StoreSqlite::exec(std::initializer_list<const char*> statements) {
    if (!db_) return refused;
    for (const char* statement : statements)
        if (const int result = sqlite3_exec(db_, statement, nullptr, nullptr, nullptr)) return result;
    return SQLITE_OK;
}

bool StoreSqlite::succeeded(int result, store_error_code operation) {
    if (result == refused) return false;
    if (result == SQLITE_OK) {
        // Only the operation that was logged can lift the silence: after a full disk has stopped a
        // write, a successful read does not cause the next full disk to be logged again.
        if (operation == logged_operation_) logged_result_ = SQLITE_OK;
        return true;
    }
    log_failure(result, operation);
    if (is_damage(result)) {
        damaged_ = true;
        if (owner_) owner_->on_store_damaged();
    } else if (owner_) {
        if (result == SQLITE_FULL) owner_->on_disk_full();
        owner_->count_store_error(operation);
    }
    return false;
}

void StoreSqlite::log_failure(int result, store_error_code operation) {
    if (result == logged_result_) return;
    logged_result_ = result;
    logged_operation_ = operation;
    platform::write_debug_text(path_.utf8() + ": " + sqlite3_errstr(result) + " (operation " +
                               std::to_string(static_cast<int>(operation)) + ')');
}

bool StoreSqlite::in_transaction(store_error_code operation, const std::function<int()>& work) {
    if (!db_) return false;
    SQLTransaction transaction(db_);
    int result = transaction.Begin("BEGIN IMMEDIATE");
    // A result other than SQLITE_OK skips the commit, and the transaction is rolled back as it
    // goes out of scope. The work may return refused to give up without a report.
    if (result == SQLITE_OK) result = work();
    if (result == SQLITE_OK) result = transaction.Commit();
    return succeeded(result, operation);
}

int StoreSqlite::read_config_rows(string_map& values) {
    bool copied = true;
    const int result = query("SELECT * FROM config", [&](const SQLStatement& row) {
        // The row callback cannot stop the query, so a failed copy is remembered here and turned
        // into SQLITE_NOMEM at the end.
        copied &= row.ColumnBlob(1, values[row.ColumnText(0)]);
    });
    return copied ? result : SQLITE_NOMEM;
}

int StoreSqlite::write_config_row(std::string_view key, std::string_view value) {
    if (key.empty()) return refused;
    bool exists = false;
    const auto found = [&](const SQLStatement&) { exists = true; };
    if (const int result = query("SELECT value FROM config WHERE key=?", found, key)) return result;
    return exists ? run("UPDATE config SET value=? WHERE key=?", value, key)
                  : run(insert_config_row, key, value);
}

} // namespace halvesta
