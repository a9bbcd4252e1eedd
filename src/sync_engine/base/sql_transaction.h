// Transactions that end with their scope. Results are SQLite's own codes; SQLITE_ERROR also says that there
// is nothing to begin or to end.
#pragma once

#include <sqlite3.h>

namespace halvesta {

// Rolls back what was begun and not ended, also when its end has failed.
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

// A connection on which transactions nest. It hears what became of the outermost one.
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

// The first one made on a site is the outermost, the only one that SQLite hears of; the others end before it.
// When one of them rolls back, all is rolled back, and the outermost reports its commit as SQLITE_ERROR.
class SQLNestedTransaction final : public SQLTransaction {
public:
    explicit SQLNestedTransaction(SQLNestedTransactionSite& site);
    ~SQLNestedTransaction() override;

    int Begin(const char* statement) override;
    int End(const char* statement) override;

private:
    bool is_outermost() const { return site_.outermost_ == this; }

    SQLNestedTransactionSite& site_;
    bool poisoned_ = false; // of the outermost: one inside has rolled back
};

} // namespace halvesta
