#pragma once

#include "interfaces/com/string_setter.h"

struct IZuData;

// A source of statistics records.
struct IStatObject : IUnknown {
    static constexpr guid iid = "{44396E3B-BD1E-4CEC-B2DD-7F926D82A557}"_guid;

    // Passes the module name under which its records are reported.
    virtual HRESULT GetName(IStringSetter* name) = 0;
    virtual HRESULT GetData(IZuData** record) = 0;
    // Receives the server's reply. `result` is 0 if one came; otherwise the reply is empty.
    virtual HRESULT OnReportResult(guid report_id, std::int32_t result, IZuData* reply) = 0;
};
