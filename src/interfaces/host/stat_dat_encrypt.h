#pragma once

#include "interfaces/host/stat_dat.h"

// The persistent store, for values that must be encrypted in it. The misspelling is the established name.
struct IStatDatEncrpyt : IStatDat {
    static constexpr guid iid = "{5B0ADA85-FD82-4A03-9499-AEF03C417D2F}"_guid;
};
