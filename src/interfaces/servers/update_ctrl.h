#pragma once

#include "interfaces/com/unknown.h"

enum class update_mode : std::int32_t { automatic = 0, manual = 1 };

// The update control. All methods return S_OK.
struct IUpdateCtrl : IUnknown {
    static constexpr guid iid = "{1C8F7FCA-A638-4875-B979-0DC14C4A6791}"_guid;

    // Names another folder for its settings; the path ends with a backslash.
    virtual HRESULT SetDataDirectory(const char16_t* folder) = 0;
    // The window that is asked to close when an update is installed: a platform::handle.
    virtual HRESULT SetMainWindow(std::intptr_t window) = 0;
    // Asks the update server, and starts the updater if the answer calls for it. Returns at once.
    virtual HRESULT StartUpdate(update_mode mode) = 0;
    // Installs an update that is waiting. Sets `started` to 1 if there was one, else to 0.
    virtual HRESULT CheckPendingInstall(std::int32_t* started) = 0;
};
