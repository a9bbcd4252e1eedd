// The files that the sync engine is transferring, as the program's transfer window shows them.
#pragma once

#include <cstdint>
#include <map>
#include <string>

enum class transfer_kind : std::uint32_t {
    downloading = 0,
    waiting_to_download = 1,
    uploading = 2,
    waiting_to_upload = 3,
    uploaded = 4,
    downloaded = 5, // and being verified, copied or installed
};

#pragma pack(push, 4)
struct transfer_item {
    transfer_kind kind;
    char16_t path[256]; // the full local path, cut to 255 units and padded with zeros
    std::uint64_t size;
    std::uint64_t done;
    std::uint64_t speed; // in bytes per second; 0 unless it is downloading or uploading
};
#pragma pack(pop)
static_assert(sizeof(transfer_item) == 540);

// The key is the file's full local path, uncut.
using transfer_list = std::map<std::u16string, transfer_item>;
