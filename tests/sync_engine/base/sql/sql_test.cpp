/*
 * Drives the SQLite wrappers on real database files: values in and out, statements cached by call
 * site, questions about the schema, plain and nested transactions, and failures from damaged files
 * or a full disk. Each test opens a file through the database class, which also creates the table
 * t. Statements, caches and transactions are declared after the database and so are destroyed
 * before it, which matters because SQLite refuses to close a connection that still has statements.
 */
#include "sync_engine/base/sql/sql_errors.h"
#include "sync_engine/base/sql/sql_statement.h"
#include "sync_engine/base/sql/sql_transaction.h"

#include "platform/text/text.h"
#include "support/small_volume.h"

#include <gmock/gmock.h>

namespace halvesta {
namespace {

using testing::ElementsAre;

// A database with one table for the tests to fill.
class database {
public:
    explicit database(const std::string& path)
        : code(open_sqlite_database(platform::to_utf16(path), &handle)) {
        // The result is ignored on purpose of reopening: when the file already has the table, this
        // fails and the existing rows stay.
        run("CREATE TABLE t (a, b)");
    }
    ~database() { sqlite3_close(handle); }

    int run(const std::string& query) {
        return sqlite3_exec(handle, query.c_str(), nullptr, nullptr, nullptr);
    }
    // Returns -1 when the rows cannot be counted, which no test could mistake for an empty table.
    int rows() {
        SQLStatement count;
        count.Prepare(handle, "SELECT COUNT(*) FROM t");
        return count.Step() == SQLITE_ROW ? count.ColumnInt(0) : -1;
    }

    sqlite3* handle;
    int code;
};

TEST(sql, takes_values_of_every_kind) {
    scratch_folder folder;
    database db(folder.path("ä name.db"));
    ASSERT_EQ(db.code, SQLITE_OK);
    EXPECT_TRUE(std::filesystem::exists(folder.native() / "ä name.db"));

    const std::vector<std::uint8_t> bytes{0, 1, 0xFF}, nothing;
    // The SQL function quote returns a value as an SQL literal, so one text shows both its type
    // and its content. Parameters count from 0 here, while SQLite itself starts at 1. The first
    // row passes 2 bytes, just the umlaut without the x. An empty text stays a text, but an empty
    // blob is stored as NULL.
    const struct {
        std::function<void(SQLStatement&)> bind;
        std::string stored;
    } cases[] = {
        {[](SQLStatement& s) { s.BindText(0, std::string_view("üx", 2)); }, "'ü'"},
        {[](SQLStatement& s) { s.BindText(0, {}); }, "''"},
        {[](SQLStatement& s) { s.BindText16(0, u"ü😀"); }, "'ü😀'"},
        {[&](SQLStatement& s) { s.BindBlob(0, &bytes); }, "X'0001FF'"},
        {[&](SQLStatement& s) { s.BindBlob(0, &nothing); }, "NULL"},
        {[](SQLStatement& s) { s.BindInt64(0, INT64_MIN + 1); }, "-9223372036854775807"},
        {[](SQLStatement& s) { s.BindDouble(0, 0.5); }, "0.5"},
        {[](SQLStatement& s) { s.BindBool(0, true); }, "1"},
    };
    for (const auto& each : cases) {
        SQLStatement quote;
        ASSERT_EQ(quote.Prepare(db.handle, "SELECT quote(?)"), SQLITE_OK);
        each.bind(quote);
        ASSERT_EQ(quote.Step(), SQLITE_ROW);
        EXPECT_EQ(quote.ColumnText(0), each.stored);
    }
}

TEST(sql, returns_texts_and_blobs_and_reports_when_there_is_none) {
    scratch_folder folder;
    database db(folder.path("a.db"));
    db.run("INSERT INTO t VALUES (X'00FF', 'ü'), (NULL, NULL)");
    SQLStatement all;
    all.Prepare(db.handle, "SELECT * FROM t");
    std::string blob;
    std::u16string text;
    ASSERT_EQ(all.Step(), SQLITE_ROW);
    EXPECT_TRUE(all.ColumnBlob(0, blob) && blob == std::string_view("\0\xFF", 2));
    EXPECT_TRUE(all.ColumnWString(1, text) && text == u"ü");
    ASSERT_EQ(all.Step(), SQLITE_ROW);
    // For NULL, ColumnBlob succeeds with an empty result, while ColumnWString returns false and
    // clears the text left from the row before.
    EXPECT_TRUE(all.ColumnBlob(0, blob) && blob.empty());
    EXPECT_FALSE(all.ColumnWString(1, text));
    EXPECT_EQ(text, u"");
    EXPECT_EQ(all.Step(), SQLITE_DONE);
}

TEST(sql, keeps_one_statement_for_each_call_site) {
    scratch_folder folder;
    database db(folder.path("a.db"));
    SQLStatementCache cache(db.handle);
    // A query that cannot be prepared gives null and leaves no entry, so the same call site can be
    // filled by the next line.
    EXPECT_EQ(SQLScopedStatement("a.cpp", 1, cache, "SELEC").get(), nullptr);

    // The pointer stays valid after the scoped object is gone, because the cache owns the
    // statement.
    SQLStatement* const first = SQLScopedStatement("a.cpp", 1, cache, "INSERT INTO t VALUES (1, 2)").get();
    ASSERT_NE(first, nullptr);
    // File and line alone form the key. On a hit the query is not looked at, so the INSERT comes
    // back although a SELECT was passed.
    EXPECT_EQ(cache.Get("a.cpp", 1, "SELECT 2"), first);
    EXPECT_NE(cache.Get("b.cpp", 1, "SELECT 2"), first);
    EXPECT_EQ(cache.Get("a.cpp", 2, {}), nullptr);
    for (int i = 0; i < 3; ++i) // each use resets it
        EXPECT_EQ(SQLScopedStatement("a.cpp", 1, cache, "").get()->Step(), SQLITE_DONE);
    // Exactly three, since getting the statement the first time only prepared it and did not run
    // it.
    EXPECT_EQ(db.rows(), 3);

    cache.Clear();
    EXPECT_EQ(cache.Get("a.cpp", 1, {}), nullptr);
    EXPECT_EQ(sqlite3_next_stmt(db.handle, nullptr), nullptr); // the connection could close now
}

TEST(sql, knows_what_is_in_a_database) {
    scratch_folder folder;
    database db(folder.path("a.db"));
    db.run("CREATE TABLE u (id INTEGER, name TEXT)");
    db.run("CREATE VIEW v AS SELECT * FROM u");
    db.run("INSERT INTO u VALUES (1, 'x')");
    EXPECT_TRUE(sql_table_exists(db.handle, {}, "u"));
    EXPECT_TRUE(sql_table_exists(db.handle, "main", "u"));
    EXPECT_FALSE(sql_table_exists(db.handle, {}, "v"));
    EXPECT_FALSE(sql_table_exists(db.handle, "other", "u"));
    EXPECT_TRUE(sql_column_exists(db.handle, {}, "u", "name"));
    EXPECT_TRUE(sql_column_exists(db.handle, "main", "u", "name", "TEXT"));
    EXPECT_FALSE(sql_column_exists(db.handle, {}, "u", "name", "INTEGER"));
    // Column names are compared with case here, although SQLite itself would accept "Name" in a
    // query.
    EXPECT_FALSE(sql_column_exists(db.handle, {}, "u", "Name"));
    EXPECT_TRUE(sql_table_has_rows(db.handle, "u"));
    EXPECT_FALSE(sql_table_has_rows(db.handle, "t"));
}

TEST(sql, rolls_back_what_was_not_ended) {
    scratch_folder folder;
    database db(folder.path("a.db"));
    {
        SQLTransaction transaction(db.handle);
        // Nothing has begun yet, so there is nothing to commit. In the same way, a second Begin is
        // refused while the first is open.
        EXPECT_EQ(transaction.Commit(), SQLITE_ERROR);
        EXPECT_EQ(transaction.Begin("BEGIN IMMEDIATE"), SQLITE_OK);
        EXPECT_EQ(transaction.Begin("BEGIN IMMEDIATE"), SQLITE_ERROR);
        db.run("INSERT INTO t VALUES (1, 2)");
    }
    EXPECT_EQ(db.rows(), 0);

    // SQLite ignores this setting inside a transaction, so it has to come before Begin.
    db.run("PRAGMA foreign_keys = ON");
    // The deferred check lets the insert of a child without a parent pass and reports it only at
    // the commit.
    db.run("CREATE TABLE child (id REFERENCES parent(id) DEFERRABLE INITIALLY DEFERRED)");
    db.run("CREATE TABLE parent (id PRIMARY KEY)");
    {
        SQLTransaction transaction(db.handle);
        transaction.Begin("BEGIN");
        db.run("INSERT INTO t VALUES (1, 2)");
        db.run("INSERT INTO child VALUES (1)");
        // SQLite keeps a transaction open when its commit fails this way, so the end of the block
        // still has to roll it back.
        EXPECT_EQ(transaction.Commit(), SQLITE_CONSTRAINT);
    }
    EXPECT_EQ(db.rows(), 0);
    // Nonzero means that no transaction is open any more.
    EXPECT_NE(sqlite3_get_autocommit(db.handle), 0);

    EXPECT_EQ(SQLTransaction(nullptr).Begin("BEGIN"), SQLITE_ERROR);
}

// Records the notifications in order, which shows that the site hears of the outermost transaction
// and not of each nested one.
class listening_site : public SQLNestedTransactionSite {
public:
    using SQLNestedTransactionSite::SQLNestedTransactionSite;
    std::vector<std::string> calls;

private:
    void OnBegin() override { calls.push_back("begin"); }
    void OnCommit() override { calls.push_back("commit"); }
    void OnRollback() override { calls.push_back("rollback"); }
};

TEST(sql, nests_transactions) {
    scratch_folder folder;
    database db(folder.path("a.db"));
    listening_site site(db.handle);
    // The inner transaction's outcome decides both.
    const auto run = [&](const char* inner_end) {
        // Being built first makes outer the outermost one. The other counts as nested although its
        // Begin is called earlier, and it is refused both before outer begins and after it has
        // ended.
        SQLNestedTransaction outer(site), early(site);
        EXPECT_EQ(early.Begin("BEGIN"), SQLITE_ERROR); // no outer transaction is open yet
        EXPECT_EQ(outer.Begin("BEGIN"), SQLITE_OK);
        db.run("INSERT INTO t VALUES (1, 2)");
        {
            SQLNestedTransaction inner(site);
            EXPECT_EQ(inner.Begin("BEGIN"), SQLITE_OK);
            db.run("INSERT INTO t VALUES (3, 4)");
            // A null inner_end skips End, so the inner transaction is destroyed unfinished, which
            // must count as a rollback.
            EXPECT_EQ(inner_end ? inner.End(inner_end) : SQLITE_OK, SQLITE_OK);
        }
        const int result = outer.Commit();
        EXPECT_EQ(early.Begin("BEGIN"), SQLITE_ERROR);
        return result;
    };
    EXPECT_EQ(run("ROLLBACK"), SQLITE_ERROR);
    EXPECT_EQ(run(nullptr), SQLITE_ERROR); // neither committed nor rolled back
    EXPECT_EQ(db.rows(), 0);
    // One pair for each of the two runs: the inner transaction adds no begin of its own, and the
    // failed commit of the outer one is not reported as a commit.
    EXPECT_THAT(site.calls, ElementsAre("begin", "rollback", "begin", "rollback"));

    site.calls.clear();
    EXPECT_EQ(run("COMMIT"), SQLITE_OK);
    EXPECT_EQ(db.rows(), 2);
    EXPECT_THAT(site.calls, ElementsAre("begin", "commit"));
}

TEST(sql, reports_a_damaged_file) {
    scratch_folder folder;
    const std::string path = folder.path("a.db");
    {
        database db(path);
        // Each text has 4000 characters, nearly a page of 4096 bytes, so the 100 rows spread over
        // about as many pages behind the first.
        db.run("WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n WHERE i < 100) "
               "INSERT INTO t SELECT i, hex(randomblob(2000)) FROM n");
        ASSERT_EQ(db.rows(), 100);
    }
    {
        std::fstream file(folder.native() / "a.db", std::ios::in | std::ios::out | std::ios::binary);
        file.seekp(4096); // the first page holds the schema
        file << std::string(100 * 4096, 'x');
    }
    database db(path);
    // Opening and preparing succeed because they need no more than the intact schema. The damage
    // shows when Step reads the table's own pages.
    ASSERT_EQ(db.code, SQLITE_OK);
    SQLStatement all;
    ASSERT_EQ(all.Prepare(db.handle, "SELECT * FROM t"), SQLITE_OK);
    EXPECT_EQ(all.Step(), SQLITE_CORRUPT);

    folder.write("text.db", std::string(10000, 'x'));
    sqlite3* text;
    // SQLite does not read the file when opening it, so a file that is no database is noticed only
    // by the first statement.
    ASSERT_EQ(open_sqlite_database(platform::to_utf16(folder.path("text.db")), &text), SQLITE_OK);
    EXPECT_EQ(SQLStatement().Prepare(text, "SELECT * FROM t"), SQLITE_NOTADB);
    sqlite3_close(text);

    EXPECT_EQ(open_sqlite_database(platform::to_utf16(folder.path("missing\\a.db")), &text), SQLITE_CANTOPEN);
    // A failed open can still hand out a connection, and the caller has to close it.
    EXPECT_EQ(sqlite3_close(text), SQLITE_OK);
}

TEST(sql, keeps_what_was_committed_when_the_disk_is_full) {
    const small_volume volume("tmpfs");
    if (!volume) GTEST_SKIP() << "mounting is not allowed here";
    database db(volume.path("a.db"));
    db.run("INSERT INTO t VALUES (1, 2)");
    {
        SQLTransaction transaction(db.handle);
        ASSERT_EQ(transaction.Begin("BEGIN IMMEDIATE"), SQLITE_OK);
        SQLStatement insert;
        insert.Prepare(db.handle, "INSERT INTO t VALUES (1, randomblob(1000000))");
        int code = SQLITE_DONE;
        // Up to 20 rows of a million bytes each are more than the volume holds. The loop ends at
        // the first failure.
        for (int i = 0; i < 20 && code == SQLITE_DONE; ++i) {
            code = insert.Step();
            insert.Reset();
        }
        // If the rows still fitted into SQLite's cache, the lack of space comes up only when the
        // commit writes them out.
        if (code == SQLITE_DONE) code = transaction.Commit();
        EXPECT_EQ(code, SQLITE_FULL);
    }
    EXPECT_EQ(db.rows(), 1);
    // Works only if the rollback ended the transaction and gave back the space that the large rows
    // had taken.
    EXPECT_EQ(db.run("INSERT INTO t VALUES (3, 4)"), SQLITE_OK);
}

} // namespace
} // namespace halvesta
