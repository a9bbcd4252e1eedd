#pragma once

#include "interfaces/com/unknown.h"

// Says which files of the file manager carry one icon. The values are those of the shell. An object is used
// by one thread at a time.
struct IShellIconOverlayIdentifier : IUnknown {
    static constexpr guid iid = "{0C6C4200-C589-11D0-999A-00C04FD655E1}"_guid;

    static constexpr std::uint32_t has_icon_file = 1; // the flag of GetOverlayInfo

    // Returns S_OK if the file carries the icon, and S_FALSE if it does not or if that cannot be found out.
    // It may take a second. The path has the system's form.
    virtual HRESULT IsMemberOf(const char16_t* path, std::uint32_t attributes) = 0;
    // Gives the path of the icon's file. `length` is the buffer's, in units of UTF-16, with the final NUL.
    virtual HRESULT GetOverlayInfo(char16_t* icon_file, std::int32_t length, std::int32_t* index,
                                   std::uint32_t* flags) = 0;
    virtual HRESULT GetPriority(std::int32_t* priority) = 0; // 0 is the highest
};
