#pragma once

#include "interfaces/dispatcher/peer_pipe.h"

namespace wendle {

// The part of a fake pipe that only those of peers show.
struct fake_peer_pipe : IPeerPipe {
    HRESULT Reserved3() override { return E_NOTIMPL; }
    HRESULT Reserved4() override { return E_NOTIMPL; }
    HRESULT Reserved5() override { return E_NOTIMPL; }
    HRESULT Reserved6() override { return E_NOTIMPL; }
    HRESULT Reserved7() override { return E_NOTIMPL; }
    HRESULT Reserved8() override { return E_NOTIMPL; }
    HRESULT Reserved9() override { return E_NOTIMPL; }
    HRESULT Reserved10() override { return E_NOTIMPL; }
    HRESULT Reserved11() override { return E_NOTIMPL; }
    HRESULT Reserved12() override { return E_NOTIMPL; }
    HRESULT Reserved13() override { return E_NOTIMPL; }
    HRESULT Reserved14() override { return E_NOTIMPL; }
    HRESULT Reserved15() override { return E_NOTIMPL; }
    std::int32_t MayBeReserved() override { return may_be_reserved; }
    HRESULT Reserved17() override { return E_NOTIMPL; }
    HRESULT Reserved18() override { return E_NOTIMPL; }
    HRESULT Reserved19() override { return E_NOTIMPL; }
    HRESULT Reserved20() override { return E_NOTIMPL; }
    HRESULT Reserved21() override { return E_NOTIMPL; }
    HRESULT GetFirstRankValue(std::uint32_t* value) override { return *value = 0, S_OK; }
    HRESULT GetPeerRate(std::uint32_t* rate) override { return *rate = peer_rate, S_OK; }

    bool may_be_reserved = true;
    std::uint32_t peer_rate = 0;
};

} // namespace wendle
