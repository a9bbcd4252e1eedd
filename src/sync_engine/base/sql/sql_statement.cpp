/*
 * Implements a thin layer over SQLite's prepared statements, with a cache and a few schema queries
 * built on it. A statement is prepared, bound, stepped and then read column by column; it must be
 * reset before it is bound again. Failures of Prepare and Step pass through the error handler,
 * whereas binding functions return SQLite's code directly.
 */
#include "sync_engine/base/sql/sql_statement.h"

#include "platform/files/path.h"
#include "platform/text/text.h"
#include "sync_engine/base/sql/sql_errors.h"

namespace halvesta {
namespace {

// Makes a handler for this one call, so the last error it stores is gone afterwards and only the
// returned code remains.
int report(int code, sqlite3* database) {
    return DefaultSQLErrorHandlerFactory::instance().Make()->HandleError(code, database);
}

template <class Bytes>
bool copy_blob(const SQLStatement& statement, int column, Bytes& out) {
    // The pointer is fetched before the size, since fetching it may convert the value and so
    // change its length.
    const auto* const data = static_cast<const typename Bytes::value_type*>(statement.ColumnBlob(column));
    const int size = statement.ColumnBytes(column);
    out.assign(data, data + (data ? size : 0));
    // SQLite gives a null pointer for NULL and for an empty blob, both of size 0, and these count
    // as success with an empty result.
    return data || size == 0;
}

// Turns "aux" into "aux." for use in front of a name. SQL cannot bind names as parameters, so they
// become part of the query text.
std::string in_schema(std::string_view schema) {
    return schema.empty() ? std::string() : std::string(schema) + '.';
}

} // namespace

int open_sqlite_database(std::u16string_view path, sqlite3** database) {
    *database = nullptr;
    // If the path cannot be converted, the connection stays null, which SQLite accepts when asked
    // to close it.
    const auto native = platform::native_path(platform::to_utf8(path));
    return native ? sqlite3_open(native->c_str(), database) : SQLITE_CANTOPEN;
}

int SQLStatement::Prepare(sqlite3* database, std::string_view query) {
    // Releases the previous statement, whose handle would be overwritten and lost below.
    Finalize();
    const int code =
        sqlite3_prepare_v2(database, query.data(), static_cast<int>(query.size()), &statement_, nullptr);
    return code == SQLITE_OK ? code : report(code, database);
}

int SQLStatement::Step() {
    const int code = sqlite3_step(statement_);
    return code == SQLITE_ROW || code == SQLITE_DONE ? code : report(code, DbHandle());
}

int SQLStatement::BindBlob(int index, const void* data, int length, sqlite3_destructor_type release) {
    // SQLite numbers parameters from 1, hence the added 1 here and in the other binding functions.
    // Columns need no such shift.
    return sqlite3_bind_blob(statement_, index + 1, data, length, release);
}

int SQLStatement::BindBlob(int index, const std::vector<std::uint8_t>* bytes) {
    if (!bytes || bytes->empty()) return BindNull(index);
    return BindBlob(index, bytes->data(), static_cast<int>(bytes->size()));
}

int SQLStatement::BindText(int index, std::string_view text, sqlite3_destructor_type release) {
    const char* const data = text.data() ? text.data() : ""; // a null pointer would bind NULL
    return sqlite3_bind_text(statement_, index + 1, data, static_cast<int>(text.size()), release);
}

int SQLStatement::BindText16(int index, std::u16string_view text, sqlite3_destructor_type release) {
    const char16_t* const data = text.data() ? text.data() : u"";
    // The length is in bytes, two per UTF-16 unit: "ab" is passed as 4.
    return sqlite3_bind_text16(statement_, index + 1, data, static_cast<int>(2 * text.size()), release);
}

bool SQLStatement::ColumnBlob(int column, std::string& out) const {
    return copy_blob(*this, column, out);
}

bool SQLStatement::ColumnBlob(int column, std::vector<std::uint8_t>& out) const {
    return copy_blob(*this, column, out);
}

std::string SQLStatement::ColumnText(int column) const {
    std::string text;
    ColumnText(column, text);
    return text;
}

bool SQLStatement::ColumnText(int column, std::string& out) const {
    const std::string_view text = ColumnView(column);
    out = text;
    // Only NULL leaves the view without a pointer; an empty string has one, so the two can be told
    // apart.
    return text.data() != nullptr;
}

std::string_view SQLStatement::ColumnView(int column) const {
    const auto* const text = reinterpret_cast<const char*>(sqlite3_column_text(statement_, column));
    // The size is read after the text, so it counts the bytes of the UTF-8 form and includes
    // embedded zeros. Reading the column as UTF-16 afterwards may convert it and invalidate the
    // view.
    return {text, text ? static_cast<std::size_t>(ColumnBytes(column)) : 0};
}

std::u16string SQLStatement::ColumnWString(int column) const {
    return platform::to_utf16(ColumnText(column));
}

bool SQLStatement::ColumnWString(int column, std::u16string& out) const {
    std::string text;
    const bool exists = ColumnText(column, text);
    out = platform::to_utf16(text);
    return exists;
}

SQLStatement* SQLStatementCache::Get(std::string_view file, std::int32_t line,
                                     std::optional<std::string_view> query) {
    // Holds a view of the file name. The map's transparent comparison can search with it directly,
    // so a hit needs no string; emplace makes the owned copy.
    const std::tuple place(line, file);
    if (const auto found = statements_.find(place); found != statements_.end()) return found->second.get();
    if (!query) return nullptr;
    auto statement = std::make_unique<SQLStatement>();
    // A failed statement is not stored, so the next call from the same place tries again.
    if (statement->Prepare(database_, *query) != SQLITE_OK) return nullptr;
    // The map holds pointers, so the returned address stays valid while other entries are added,
    // until Clear or the cache's destruction.
    return statements_.emplace(place, std::move(statement)).first->second.get();
}

// The table name is an ordinary value here, so it can be bound and is compared case-sensitively.
// An SQL error gives false, just like a missing table.
bool sql_table_exists(sqlite3* database, std::string_view schema, std::string_view table) {
    SQLStatement statement;
    const std::string query =
        "SELECT name FROM " + in_schema(schema) + "sqlite_master WHERE type='table' AND name=?";
    return statement.Prepare(database, query) == SQLITE_OK && statement.BindText(0, table) == SQLITE_OK &&
           statement.Step() == SQLITE_ROW;
}

bool sql_column_exists(sqlite3* database, std::string_view schema, std::string_view table,
                       std::string_view column, std::string_view type) {
    SQLStatement statement;
    // Each row describes one column, with its name at index 1 and its declared type at index 2. An
    // unknown table yields no rows and therefore false.
    const std::string query = "PRAGMA " + in_schema(schema) + "TABLE_INFO(" + std::string(table) + ")";
    if (statement.Prepare(database, query) != SQLITE_OK) return false;
    while (statement.Step() == SQLITE_ROW)
        if (statement.ColumnText(1) == column) return type.empty() || statement.ColumnText(2) == type;
    return false;
}

bool sql_table_has_rows(sqlite3* database, std::string_view table) {
    SQLStatement statement;
    // A single step answers the question without reading the whole table, and the destructor then
    // ends the query. A table that does not exist fails in Prepare and counts as having no rows.
    return statement.Prepare(database, "SELECT * FROM " + std::string(table)) == SQLITE_OK &&
           statement.Step() == SQLITE_ROW;
}

} // namespace halvesta
