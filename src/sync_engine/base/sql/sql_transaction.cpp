/*
 * Runs SQLite transactions so that one left open is rolled back when its object is destroyed. On a
 * nesting site only the outermost object sends statements to SQLite; inner ones just check and
 * change flags. An inner rollback sets poisoned_ in the outermost, whose End then sends ROLLBACK
 * whatever it was asked.
 */
#include "sync_engine/base/sql/sql_transaction.h"

#include "plugin_support/base/assertion.h"

#include <string_view>

namespace halvesta {
namespace {

constexpr const char* rollback = "ROLLBACK";

bool has_open_transaction(sqlite3* database) {
    // SQLite switches autocommit off from BEGIN until the COMMIT or ROLLBACK, so 0 means a
    // transaction is open.
    return sqlite3_get_autocommit(database) == 0;
}

} // namespace

SQLTransaction::~SQLTransaction() {
    if (begun_) SQLTransaction::End(rollback);
}

int SQLTransaction::Begin(const char* statement) {
    if (begun_ || !database_) return SQLITE_ERROR;
    debug_assert(!has_open_transaction(database_));
    const int code = execute(statement);
    begun_ = code == SQLITE_OK;
    return code;
}

int SQLTransaction::End(const char* statement) {
    if (!begun_ || !database_) return SQLITE_ERROR;
    const int code = execute(statement);
    // A failed COMMIT can leave the transaction open, so begun_ stays true and the destructor
    // still rolls back.
    begun_ = code != SQLITE_OK;
    return code;
}

SQLNestedTransaction::SQLNestedTransaction(SQLNestedTransactionSite& site)
    : SQLTransaction(site.database_), site_(site) {
    if (!site_.outermost_) site_.outermost_ = this;
}

SQLNestedTransaction::~SQLNestedTransaction() {
    // This clears begun_, so the base destructor that follows sends no ROLLBACK; from an inner
    // transaction that would end the outermost one's.
    if (begun_) SQLNestedTransaction::End(rollback);
    if (is_outermost()) site_.outermost_ = nullptr;
}

int SQLNestedTransaction::Begin(const char* statement) {
    if (begun_ || !database_) return SQLITE_ERROR;
    if (!is_outermost()) {
        // Without an enclosing transaction, this one could not be rolled back.
        begun_ = site_.outermost_->begun_ && !site_.outermost_->poisoned_;
        return begun_ ? SQLITE_OK : SQLITE_ERROR;
    }
    const int code = SQLTransaction::Begin(statement);
    if (code == SQLITE_OK) site_.OnBegin();
    return code;
}

int SQLNestedTransaction::End(const char* statement) {
    if (!begun_ || !database_) return SQLITE_ERROR;
    const bool rolls_back = std::string_view(statement) == rollback;
    if (!is_outermost()) {
        if (rolls_back) site_.outermost_->poisoned_ = true;
        begun_ = false;
        return SQLITE_OK;
    }
    const int code = SQLTransaction::End(poisoned_ ? rollback : statement);
    if (poisoned_ || rolls_back) {
        // Cleared even if ROLLBACK failed, since SQLite may already have rolled back by itself
        // after an error.
        begun_ = false;
        site_.OnRollback();
    } else if (code == SQLITE_OK) {
        site_.OnCommit();
    }
    return poisoned_ ? SQLITE_ERROR : code;
}

} // namespace halvesta
