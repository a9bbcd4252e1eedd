// SQLite databases: opening them, querying their schema, and prepared statements. Results are SQLite's codes.
#pragma once

#include "plugin_support/base/assertion.h"

#include <cstdint>
#include <map>
#include <memory>
#include <optional>
#include <sqlite3.h>
#include <string>
#include <string_view>
#include <tuple>
#include <utility>
#include <vector>

namespace halvesta {

// Opens the database for reading and writing, creating it if it is missing. The connection must be closed
// even if this fails.
int open_sqlite_database(std::u16string_view path, sqlite3** database);

// A prepared statement. Parameters and columns both count from 0. Strings and blobs are copied unless the
// caller says otherwise.
class SQLStatement {
public:
    SQLStatement() = default;
    SQLStatement(const SQLStatement&) = delete;
    SQLStatement& operator=(const SQLStatement&) = delete;
    ~SQLStatement() { Finalize(); }

    int Prepare(sqlite3* database, std::string_view query);
    int Step(); // returns SQLITE_ROW, SQLITE_DONE or an error
    bool IsInUse() const { return sqlite3_stmt_busy(statement_) != 0; } // until its last row or its reset
    int Reset() { return sqlite3_reset(statement_); }
    int Finalize() { return sqlite3_finalize(std::exchange(statement_, nullptr)); }

    int BindBlob(int index, const void* data, int length, sqlite3_destructor_type release = SQLITE_TRANSIENT);
    int BindBlob(int index, const std::vector<std::uint8_t>* bytes); // binds NULL for a null or empty vector
    int BindDouble(int index, double value) { return sqlite3_bind_double(statement_, index + 1, value); }
    int BindBool(int index, bool value) { return BindInt(index, value); }
    int BindInt(int index, std::int32_t value) { return sqlite3_bind_int(statement_, index + 1, value); }
    int BindInt64(int index, std::int64_t value) { return sqlite3_bind_int64(statement_, index + 1, value); }
    int BindNull(int index) { return sqlite3_bind_null(statement_, index + 1); }
    int BindText(int index, std::string_view text, sqlite3_destructor_type release = SQLITE_TRANSIENT);
    int BindText16(int index, std::u16string_view text, sqlite3_destructor_type release = SQLITE_TRANSIENT);
    int BindValue(int index, const sqlite3_value* value) {
        return sqlite3_bind_value(statement_, index + 1, value);
    }
    int BindParameterCount() const { return sqlite3_bind_parameter_count(statement_); }

    int ColumnCount() const { return sqlite3_column_count(statement_); }
    int ColumnType(int column) const { return sqlite3_column_type(statement_, column); }
    const void* ColumnBlob(int column) const { return sqlite3_column_blob(statement_, column); }
    bool ColumnBlob(int column, std::string& out) const; // false if SQLite ran out of memory
    bool ColumnBlob(int column, std::vector<std::uint8_t>& out) const;
    int ColumnBytes(int column) const { return sqlite3_column_bytes(statement_, column); }
    int ColumnBytes16(int column) const { return sqlite3_column_bytes16(statement_, column); }
    double ColumnDouble(int column) const { return sqlite3_column_double(statement_, column); }
    bool ColumnBool(int column) const { return ColumnInt(column) != 0; }
    std::int32_t ColumnInt(int column) const { return sqlite3_column_int(statement_, column); }
    std::int64_t ColumnInt64(int column) const { return sqlite3_column_int64(statement_, column); }
    // These return an empty string for NULL. The overloads with `out` return false for NULL.
    std::string ColumnText(int column) const;
    bool ColumnText(int column, std::string& out) const;
    std::string_view ColumnView(int column) const; // not a copy: valid until the next step
    std::u16string ColumnWString(int column) const;
    bool ColumnWString(int column, std::u16string& out) const;
    const void* ColumnText16(int column) const { return sqlite3_column_text16(statement_, column); }

    sqlite3* DbHandle() const { return sqlite3_db_handle(statement_); }
    std::int64_t LastInsertRowId() const { return sqlite3_last_insert_rowid(DbHandle()); }
    int Changes() const { return sqlite3_changes(DbHandle()); }

private:
    sqlite3_stmt* statement_ = nullptr;
};

// A cache of one connection's prepared statements, keyed by source file and line: a later call from the same
// place gets the first statement, whatever its query. It must be destroyed before the connection.
class SQLStatementCache {
public:
    explicit SQLStatementCache(sqlite3* database) : database_(database) {}

    // Returns the cached statement, preparing it if necessary. Returns null if that fails, or if there is
    // neither a query nor a cached statement.
    SQLStatement* Get(std::string_view file, std::int32_t line, std::optional<std::string_view> query);
    void Clear() { statements_.clear(); }

private:
    sqlite3* database_;
    std::map<std::tuple<std::int32_t, std::string>, std::unique_ptr<SQLStatement>, std::less<>> statements_;
};

// Borrows a statement from the cache and resets it on destruction, which also releases its hold on the
// database. Its parameters keep their values until the next user binds them.
class SQLScopedStatement {
public:
    SQLScopedStatement(std::string_view file, std::int32_t line, SQLStatementCache& cache,
                       std::string_view query)
        : statement_(cache.Get(file, line, query)) {
        debug_assert(!statement_ || !statement_->IsInUse());
    }
    SQLScopedStatement(const SQLScopedStatement&) = delete;
    SQLScopedStatement& operator=(const SQLScopedStatement&) = delete;
    ~SQLScopedStatement() {
        if (statement_) statement_->Reset();
    }

    SQLStatement* get() const { return statement_; } // null if the query cannot be prepared

private:
    SQLStatement* statement_;
};

// Returns true if the table exists. `schema` names an attached database; empty means the main one.
bool sql_table_exists(sqlite3* database, std::string_view schema, std::string_view table);
// Returns true if the column exists and, if `type` is given, was declared with exactly that type.
bool sql_column_exists(sqlite3* database, std::string_view schema, std::string_view table,
                       std::string_view column, std::string_view type = {});
bool sql_table_has_rows(sqlite3* database, std::string_view table);

} // namespace halvesta
