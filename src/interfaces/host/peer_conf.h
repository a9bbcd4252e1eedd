#pragma once

#include "interfaces/host/stat_dat.h"

// The tracker agent's persistent configuration; written to disk only by Save.
struct IPeerConf : IStatDat2 {
    static constexpr guid iid = "{56244646-7889-4954-9991-7D05B3D8FC4E}"_guid;
};
