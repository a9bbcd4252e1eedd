/*
 * Gives fixed answers about the local peer (address, network type, id and flag) and refuses the
 * other calls with E_NOTIMPL. It keeps no state, so the order of calls does not matter.
 */
#pragma once

#include "interfaces/servers/peer_info_service.h"
#include "platform/com/com_object.h"
#include "plugin_support/com/string_setter.h"

// Describes this peer. Once it is registered, the tracker agent asks for the peer's configuration.
class known_peer final : public platform::com_object<peer_info_service> {
    HRESULT Reserved3() override { return E_NOTIMPL; }
    HRESULT Reserved4() override { return E_NOTIMPL; }
    HRESULT Reserved5() override { return E_NOTIMPL; }
    HRESULT GetInternalIp(std::uint32_t* address) override { return *address = 0x0100007F, S_OK; }
    HRESULT Reserved7() override { return E_NOTIMPL; }
    HRESULT Reserved8() override { return E_NOTIMPL; }
    HRESULT GetNetworkType(std::uint32_t* type) override { return *type = 2, S_OK; }
    HRESULT Reserved10() override { return E_NOTIMPL; }
    HRESULT GetPeerId(IStringSetter* id) override {
        return plugin_support::return_string("0123456789ABCDEF", id);
    }
    HRESULT GetPeerFlag(std::uint32_t* flag) override { return *flag = 3, S_OK; }
};
