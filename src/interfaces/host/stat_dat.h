#pragma once

#include "interfaces/host/setting.h"

// A persistent store: its values survive a restart.
struct IStatDat : ISettingRoot {
    static constexpr guid iid = "{2C0AB158-B601-46DD-B00A-CE3A3040EB67}"_guid;
};

struct IStatDat2 : IStatDat {
    static constexpr guid iid = "{A80ADE7C-2A12-4A51-B727-64A1D3F1E8CE}"_guid;

    virtual HRESULT DeleteKey(tagSTRING section, tagSTRING key) = 0;
    virtual HRESULT Save() = 0;
};
