#pragma once

#include "interfaces/com/fixed_text.h"

// A proxy, as it crosses interfaces.
struct proxy_record {
    std::int32_t type; // 0 none, 1 SOCKS, 2 HTTP, 3 FTP
    fixed_text<256> host;
    std::uint32_t port; // only the low 16 bits count
    fixed_text<256> user;
    fixed_text<256> password;
};
static_assert(sizeof(proxy_record) == 788);
