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
    std::string SyncDirectory;                // only stored
    std::string ComputerName;                 // which the engine reads from the file
    std::int32_t UpGradeMode = 0;             // only stored
    std::int32_t StatisticPeriod = 3'600'000; // ms, not stored
    bool EnableVirtualDisk = true;
    std::string FileTransDetailDlgPos;

    bool Load(); // keeps all values if there is no file
    bool Save() const;
    void ApplyAutoStart() const;
};

} // namespace client
