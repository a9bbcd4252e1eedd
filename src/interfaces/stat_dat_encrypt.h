#pragma once

#include "interfaces/stat_dat.h"

// The same store for values that must not be readable in it. Its name has always been spelled this way.
struct IStatDatEncrpyt : IStatDat {
    static constexpr guid iid = "{5B0ADA85-FD82-4A03-9499-AEF03C417D2F}"_guid;
};
