// Databases of SQLite: opening them, asking what is in them, and prepared statements. Results are SQLite's
// own codes.
#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <optional>
#include <sqlite3.h>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

namespace halvesta {

// Opens the file for reading and writing, and makes a missing one. The connection is there even when this
// fails, and must be closed.
int open_sqlite_database(std::u16string_view path, sqlite3** database);

// A prepared statement. Parameters and columns both count from 0. Texts and blobs are copied unless the
// caller says otherwise.
class SQLStatement {
public:
    SQLStatement() = default;
    SQLStatement(const SQLStatement&) = delete;
    SQLStatement& operator=(const SQLStatement&) = delete;
    ~SQLStatement() { Finalize(); }

    int Prepare(sqlite3* database, std::string_view query);
    int Step(); // SQLITE_ROW, SQLITE_DONE or what went wrong
    int Reset() { return sqlite3_reset(statement_); }
    int Finalize() { return sqlite3_finalize(std::exchange(statement_, nullptr)); }

    int BindBlob(int index, const void* data, int length, sqlite3_destructor_type release = SQLITE_TRANSIENT);
    int BindBlob(int index, const std::vector<std::uint8_t>* bytes); // NULL without a vector, or an empty one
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
    bool ColumnBlob(int column, std::string& out) const; // false when SQLite ran out of memory
    bool ColumnBlob(int column, std::vector<std::uint8_t>& out) const;
    int ColumnBytes(int column) const { return sqlite3_column_bytes(statement_, column); }
    int ColumnBytes16(int column) const { return sqlite3_column_bytes16(statement_, column); }
    double ColumnDouble(int column) const { return sqlite3_column_double(statement_, column); }
    bool ColumnBool(int column) const { return ColumnInt(column) != 0; }
    std::int32_t ColumnInt(int column) const { return sqlite3_column_int(statement_, column); }
    std::int64_t ColumnInt64(int column) const { return sqlite3_column_int64(statement_, column); }
    // Empty for NULL. With `out` they tell whether there was a text.
    std::string ColumnText(int column) const;
    bool ColumnText(int column, std::string& out) const;
    std::u16string ColumnWString(int column) const;
    bool ColumnWString(int column, std::u16string& out) const;
    const void* ColumnText16(int column) const { return sqlite3_column_text16(statement_, column); }

    sqlite3* DbHandle() const { return sqlite3_db_handle(statement_); }
    std::int64_t LastInsertRowId() const { return sqlite3_last_insert_rowid(DbHandle()); }
    int Changes() const { return sqlite3_changes(DbHandle()); }

private:
    sqlite3_stmt* statement_ = nullptr;
};

// The statements of one connection, prepared once and kept. They are known by the place in the source that
// uses them: whoever comes from there again gets the first one, whatever the query. It ends before its
// connection does.
class SQLStatementCache {
public:
    explicit SQLStatementCache(sqlite3* database) : database_(database) {}

    // Null when the query cannot be prepared, or is not given and none is kept.
    SQLStatement* Get(std::string_view file, std::int32_t line, std::optional<std::string_view> query);
    void Clear() { statements_.clear(); }

private:
    sqlite3* database_;
    std::map<std::pair<std::int32_t, std::string>, std::unique_ptr<SQLStatement>> statements_;
};

// A statement from the cache for one use; it is reset at the end, which also ends its hold on the database.
// Its parameters keep their values until the next user binds them.
class SQLScopedStatement {
public:
    SQLScopedStatement(std::string_view file, std::int32_t line, SQLStatementCache& cache,
                       std::string_view query)
        : statement_(cache.Get(file, line, query)) {}
    SQLScopedStatement(const SQLScopedStatement&) = delete;
    SQLScopedStatement& operator=(const SQLScopedStatement&) = delete;
    ~SQLScopedStatement() {
        if (statement_) statement_->Reset();
    }

    SQLStatement* get() const { return statement_; } // null when the query cannot be prepared

private:
    SQLStatement* statement_;
};

// What is in a database. The schema names an attached one; without it the main one is meant.
bool sql_table_exists(sqlite3* database, std::string_view schema, std::string_view table);
// With a type, the column must have been declared with exactly that.
bool sql_column_exists(sqlite3* database, std::string_view schema, std::string_view table,
                       std::string_view column, std::string_view type = {});
bool sql_table_has_rows(sqlite3* database, std::string_view table);

} // namespace halvesta
