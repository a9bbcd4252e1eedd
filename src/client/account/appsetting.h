// The program's own settings, kept in "Appsetting.cfg".
#pragma once

#include <cstdint>
#include <string>

namespace client {

// The values are read and changed directly. Whether Norvek starts at log-in is not in the file: Load asks the
// desktop, and ApplyAutoStart tells it.
class CAppsetting {
public:
    CAppsetting(); // sets the defaults, for which the texts must be loaded

    bool AutoStart = true;
    bool EnableTaskbarTips = true;
    std::string SyncDirectory; // the folder's name that is proposed
    std::string ComputerName;
    std::int32_t UpGradeMode = 0;
    std::int32_t StatisticPeriod = 3'600'000; // ms, not stored
    bool EnableVirtualDisk = true;
    std::string FileTransDetailDlgPos;

    bool Load(); // keeps all values if there is no file
    bool Save() const;
    void ApplyAutoStart() const;
};

} // namespace client
