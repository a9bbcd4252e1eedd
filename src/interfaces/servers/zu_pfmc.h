#pragma once

#include "interfaces/com/unknown.h"

struct IZuData;

// The performance monitor. It has no methods: the statistics server tells it what to do.
struct IZuPfmc : IUnknown {
    static constexpr guid iid = "{6782F93B-40FE-4F7F-9888-E73C6323221F}"_guid;
};

// Lists what the process reads and writes. Optional: the monitor works without it.
struct io_list_service : IUnknown {
    static constexpr guid iid = "{2548B496-0055-48EE-94D8-AE9831B9CEA6}"_guid;

    virtual HRESULT Reserved3() = 0;
    virtual HRESULT Reserved4() = 0;
    virtual HRESULT Reserved5() = 0;
    virtual HRESULT Reserved6() = 0;
    virtual HRESULT Reserved7() = 0;
    virtual HRESULT GetList(IZuData** record) = 0;
    virtual HRESULT StartList() = 0;
    virtual HRESULT StopList() = 0;
};
