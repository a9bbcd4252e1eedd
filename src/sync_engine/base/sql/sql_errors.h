// A hook through which SQLite errors pass before they are returned to the caller.
#pragma once

#include "plugin_support/com/singleton.h"

#include <memory>
#include <sqlite3.h>

namespace halvesta {

class SQLErrorHandler {
public:
    virtual ~SQLErrorHandler() = default;
    virtual int HandleError(int code, sqlite3* database) = 0; // returns the code to report
    virtual int GetError() const = 0;                         // the last one
};

class VanillaSQLErrorHandler : public SQLErrorHandler {
public:
    int GetError() const override { return error_; }

protected:
    int error_ = SQLITE_OK;
};

class ReleaseSQLErrorHandler final : public VanillaSQLErrorHandler {
public:
    int HandleError(int code, sqlite3*) override { return error_ = code; }
};

class SQLErrorHandlerFactory {
public:
    virtual ~SQLErrorHandlerFactory() = default;
    virtual std::unique_ptr<SQLErrorHandler> Make() = 0;
};

class DefaultSQLErrorHandlerFactory final : public SQLErrorHandlerFactory,
                                            public plugin_support::singleton<DefaultSQLErrorHandlerFactory> {
public:
    std::unique_ptr<SQLErrorHandler> Make() override { return std::make_unique<ReleaseSQLErrorHandler>(); }
};

} // namespace halvesta
