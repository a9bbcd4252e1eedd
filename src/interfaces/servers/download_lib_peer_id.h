#pragma once

#include "interfaces/com/string_setter.h"

// Provides the peer id: the 16 characters that identify this installation to every server.
struct IDownloadLibPeerId : IUnknown {
    static constexpr guid iid = "{FEBBC3B4-32CE-4B63-927B-95D8212DA092}"_guid;

    virtual HRESULT GetPeerId(IStringSetter* id) = 0;
};

// Provides the peer id for other product flags.
struct IZuPeerId : IUnknown {
    static constexpr guid iid = "{66BA7D1B-D4A3-4CBB-A7AA-9A385149C2A5}"_guid;
    static constexpr HRESULT buffer_too_small = static_cast<HRESULT>(0x8002801C);

    // Copies the id into the buffer. `length` is the buffer's size on input and the id's length on output.
    virtual HRESULT GetPeerId(std::uint32_t product_flags, char* buffer, std::uint32_t* length) = 0;
};
