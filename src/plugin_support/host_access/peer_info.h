#pragma once

#include "interfaces/com_ptr.h"
#include "interfaces/peer_info_service.h"
#include "plugin_support/com/string_setter.h"

namespace plugin_support {

// As this library found it in its Load; null when there is none.
inline com_ptr<peer_info_service> module_peer_info;

// Sixteen bytes of 0xFF without the service.
inline std::string get_peer_id() {
    if (!module_peer_info) return std::string(16, '\xFF');
    std::string id;
    CStringSetter setter(&id);
    module_peer_info->GetPeerId(&setter);
    return id;
}

inline std::uint32_t get_peer_flag() {
    std::uint32_t flag = 0;
    if (module_peer_info) module_peer_info->GetPeerFlag(&flag);
    return flag;
}

} // namespace plugin_support
