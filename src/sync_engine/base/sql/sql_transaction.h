// Scoped transactions. Results are SQLite's codes; SQLITE_ERROR also means that there is nothing to begin or
// to end.
#pragma once

#include <sqlite3.h>

namespace halvesta {

// A transaction that is rolled back on destruction if it is still open, also after a failed End.
class SQLTransaction {
public:
    explicit SQLTransaction(sqlite3* database) : database_(database) {}
    SQLTransaction(const SQLTransaction&) = delete;
    SQLTransaction& operator=(const SQLTransaction&) = delete;
    virtual ~SQLTransaction();

    virtual int Begin(const char* statement); // "BEGIN IMMEDIATE"
    virtual int End(const char* statement);   // "COMMIT" or "ROLLBACK"
    int Commit() { return End("COMMIT"); }
    int Rollback() { return End("ROLLBACK"); }

protected:
    int execute(const char* statement) {
        return sqlite3_exec(database_, statement, nullptr, nullptr, nullptr);
    }

    sqlite3* database_;
    bool begun_ = false;
};

class SQLNestedTransaction;

// A connection on which transactions nest. It is notified of the outermost one's begin, commit and rollback.
class SQLNestedTransactionSite {
public:
    explicit SQLNestedTransactionSite(sqlite3* database) : database_(database) {}
    virtual ~SQLNestedTransactionSite() = default;

protected:
    virtual void OnBegin() {}
    virtual void OnCommit() {}
    virtual void OnRollback() {}

private:
    friend class SQLNestedTransaction;

    sqlite3* database_;
    SQLNestedTransaction* outermost_ = nullptr;
};

// The first transaction created on a site is the outermost and the only real SQLite transaction; the others
// must end before it. If one of them rolls back, everything is rolled back, and the outermost's commit
// returns SQLITE_ERROR.
class SQLNestedTransaction final : public SQLTransaction {
public:
    explicit SQLNestedTransaction(SQLNestedTransactionSite& site);
    ~SQLNestedTransaction() override;

    int Begin(const char* statement) override;
    int End(const char* statement) override;

private:
    bool is_outermost() const { return site_.outermost_ == this; }

    SQLNestedTransactionSite& site_;
    bool poisoned_ = false; // in the outermost: an inner transaction has rolled back
};

} // namespace halvesta
