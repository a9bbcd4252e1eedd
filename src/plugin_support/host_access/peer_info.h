#pragma once

#include "interfaces/com/com_ptr.h"
#include "interfaces/servers/peer_info_service.h"
#include "plugin_support/com/string_setter.h"

namespace plugin_support {

// The peer info service, as looked up by this library's Load; null if there is none.
inline com_ptr<peer_info_service> module_peer_info;

// Returns the peer id, or sixteen bytes of 0xFF if there is no service.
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
