#pragma once

#include "plugin_support/base/assertion.h"
#include "sync_engine/base/files/file_path.h"
#include "sync_engine/base/sql/sql_statement.h"
#include "sync_engine/state/stores/store_owner.h"

#include <functional>
#include <initializer_list>

namespace halvesta {

using string_map = std::map<std::string, std::string, std::less<>>;

// The base of the engine's stores: one SQLite file, which only its owner may read and no other connection can
// use while it is open. Nothing is flushed: a store survives the end of the process at any point, but a power
// cut may damage it. A file that SQLite finds damaged is renamed to NAME.bad when it is closed.
//
// Every operation fails while the store is closed. Not thread-safe.
class StoreSqlite {
public:
    StoreSqlite(const StoreSqlite&) = delete;
    StoreSqlite& operator=(const StoreSqlite&) = delete;
    virtual ~StoreSqlite() { close(); }

    // Sets the file, and who is notified of failures. The owner may be null, and must outlive the store.
    void set_path(file_path path, store_owner* owner);

    // Opens the file, and creates it and its tables if necessary. Returns false, with the store closed, on
    // failure and for a file of another schema version.
    bool open();
    bool close();

    // Deletes the rows of all tables.
    virtual bool clear_all() = 0;
    // Closes the store and deletes its files. Returns false if one remains.
    bool remove_files();

protected:
    // A file without the key table is taken for a new one.
    StoreSqlite(std::string_view key_table, store_error_code create_error)
        : key_table_(key_table), create_error_(create_error) {}

    // The functions that return an int give SQLITE_OK or SQLite's error, and report nothing. An operation
    // passes its result through `succeeded` or `in_transaction`, once.
    virtual int create_tables() = 0;

    // Runs statements that are not worth keeping prepared, up to the first that fails.
    int exec(std::initializer_list<const char*> statements);

    // Both run a statement, which stays prepared, with values for all its parameters: integers, texts, blobs,
    // nullptr or an optional of these. `query` calls on_row with the SQLStatement for each row.
    struct blob {
        std::string_view bytes;
    };
    template <class OnRow, class... Values>
    int query(std::string_view sql, OnRow on_row, const Values&... values);
    template <class... Values>
    int run(std::string_view sql, const Values&... values) {
        return query(sql, [](const SQLStatement&) {}, values...);
    }

    // Returns true for SQLITE_OK. Otherwise logs the failure and notifies the owner.
    bool succeeded(int result, store_error_code operation);
    // Runs the work and commits it, or rolls it back if it fails. Returns true if it is stored.
    bool in_transaction(store_error_code operation, const std::function<int()>& work);
    // What work returns for an argument that it does not accept. It is neither logged nor counted.
    static constexpr int refused = -1;

    // The table "config" of keys and values, which every store has.
    static constexpr const char* create_config_table =
        "CREATE TABLE config (  key TEXT PRIMARY KEY NOT NULL,  value BLOB)";
    static constexpr const char* insert_config_row = "INSERT INTO config (key, value) VALUES (?, ?)";
    int read_config_rows(string_map& values);
    int write_config_row(std::string_view key, std::string_view value);

private:
    int connect();
    bool prepare_schema();
    int create();
    int check_version();
    void log_failure(int result, store_error_code operation);

    // Values are not copied: they outlive the statement's run, and the next run binds all of them anew.
    static int bind(SQLStatement& to, int index, std::nullptr_t) { return to.BindNull(index); }
    static int bind(SQLStatement& to, int index, std::int64_t number) { return to.BindInt64(index, number); }
    static int bind(SQLStatement& to, int index, std::string_view text) {
        return to.BindText(index, text, SQLITE_STATIC);
    }
    template <class Value>
    static int bind(SQLStatement& to, int index, const std::optional<Value>& value) {
        return value ? bind(to, index, *value) : bind(to, index, nullptr);
    }
    static int bind(SQLStatement& to, int index, blob value) {
        return to.BindBlob(index, value.bytes.data(), static_cast<int>(value.bytes.size()), SQLITE_STATIC);
    }

    const std::string_view key_table_;
    const store_error_code create_error_;
    file_path path_;
    store_owner* owner_ = nullptr;

    sqlite3* db_ = nullptr;
    std::optional<SQLStatementCache> statement_cache_; // exists while the store is open
    bool damaged_ = false;

    // The last logged failure. Its result is not logged again until its operation has succeeded.
    int logged_result_ = SQLITE_OK;
    store_error_code logged_operation_ = store_error_code::uncounted;
};

template <class OnRow, class... Values>
int StoreSqlite::query(std::string_view sql, OnRow on_row, const Values&... values) {
    if (!statement_cache_) return refused;
    const SQLScopedStatement scope(sql, 0, *statement_cache_, sql); // the text is its own key
    SQLStatement* const statement = scope.get();
    debug_assert(!statement || statement->BindParameterCount() == sizeof...(values));
    [[maybe_unused]] int index = 0;
    if (!statement || !(... && (bind(*statement, index++, values) == SQLITE_OK))) {
        const int error = sqlite3_errcode(db_);
        return error != SQLITE_OK ? error : SQLITE_ERROR;
    }
    int result;
    while ((result = statement->Step()) == SQLITE_ROW) on_row(*statement);
    return result == SQLITE_DONE ? SQLITE_OK : result;
}

} // namespace halvesta
