#pragma once

#include "interfaces/com/unknown.h"

// Sees every page that the disk cache moves between one unit and its file, and may change it in place. It
// must not call the cache. It has no id of its own.
struct IFileIoHook : IUnknown {
    // Receives a copy of a page that is about to be written. The file is written from the copy.
    virtual HRESULT OnWritePage(std::uint64_t position, std::uint32_t length, void* data) = 0;
    // Receives a page that was read, before the cache uses it.
    virtual HRESULT OnReadPage(std::uint64_t position, std::uint32_t length, void* data) = 0;
};
