#pragma once

#include "interfaces/tag_string.h"
#include "interfaces/unknown.h"

// Guesses how texts from outside are encoded. Every library does without it when the host has none.
struct ILanguageService : IUnknown {
    static constexpr guid iid = "{DCCFC164-2B38-11D2-B7EC-00C04F8F5D9A}"_guid;

    // Fails when there is no telling.
    virtual HRESULT DetectInputCodepage(tagSTRING text, std::uint32_t* code_page) = 0;
};
