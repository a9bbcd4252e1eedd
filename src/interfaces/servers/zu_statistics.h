#pragma once

#include "interfaces/com/unknown.h"

struct IStatObject;
struct IZuData;

// Sends statistics records to the statistics server. Adding a source twice, or removing one that was not
// added, gives E_UNEXPECTED. Sources are called on the frame thread, for which calls from other threads wait.
struct IZuStatistics : IUnknown {
    static constexpr guid iid = "{772D1C1A-319C-4433-9DCE-2499CCBC503A}"_guid;

    // Passive sources are asked for their records once a day.
    virtual HRESULT AddPassiveObject(IStatObject* source) = 0;
    virtual HRESULT RemovePassiveObject(IStatObject* source) = 0;
    // Active sources are asked by ReportStatObject.
    virtual HRESULT AddStatObject(IStatObject* source) = 0;
    virtual HRESULT RemoveStatObject(IStatObject* source) = 0;
    virtual HRESULT ReportStatObject(guid report_id, IStatObject* source) = 0;
    // Reports one record under the name of a module. Nobody learns what became of it.
    virtual HRESULT ReportData(std::uint32_t module_length, const char* module, IZuData* record) = 0;
};
