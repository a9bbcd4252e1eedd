#pragma once

#include "interfaces/com/tag_string.h"
#include "interfaces/com/unknown.h"

// Detects the encoding of external text. Optional: every library works without this service.
struct ILanguageService : IUnknown {
    static constexpr guid iid = "{DCCFC164-2B38-11D2-B7EC-00C04F8F5D9A}"_guid;

    // Guesses the text's code page. Fails if it cannot be determined.
    virtual HRESULT DetectInputCodepage(tagSTRING text, std::uint32_t* code_page) = 0;
};
