#pragma once

#include "interfaces/string_setter.h"

// The 16 characters that this installation is known by to every server.
struct IDownloadLibPeerId : IUnknown {
    static constexpr guid iid = "{FEBBC3B4-32CE-4B63-927B-95D8212DA092}"_guid;

    virtual HRESULT GetPeerId(IStringSetter* id) = 0;
};

// The same for other product flags.
struct IZuPeerId : IUnknown {
    static constexpr guid iid = "{66BA7D1B-D4A3-4CBB-A7AA-9A385149C2A5}"_guid;
    static constexpr HRESULT buffer_too_small = static_cast<HRESULT>(0x8002801C);

    // The length goes in as the buffer's and comes out as the id's.
    virtual HRESULT GetPeerId(std::uint32_t product_flags, char* buffer, std::uint32_t* length) = 0;
};
