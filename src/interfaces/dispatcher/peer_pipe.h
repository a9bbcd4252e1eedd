#pragma once

#include "interfaces/com/unknown.h"

// What a peer's pipe may offer beside IDataPipe. No library provides one.
struct IPeerPipe : IUnknown {
    static constexpr guid iid = "{CAEAFC5C-07DB-4972-9A02-EDF84DE75DB1}"_guid;

    virtual HRESULT Reserved3() = 0;
    virtual HRESULT Reserved4() = 0;
    virtual HRESULT Reserved5() = 0;
    virtual HRESULT Reserved6() = 0;
    virtual HRESULT Reserved7() = 0;
    virtual HRESULT Reserved8() = 0;
    virtual HRESULT Reserved9() = 0;
    virtual HRESULT Reserved10() = 0;
    virtual HRESULT Reserved11() = 0;
    virtual HRESULT Reserved12() = 0;
    virtual HRESULT Reserved13() = 0;
    virtual HRESULT Reserved14() = 0;
    virtual HRESULT Reserved15() = 0;
    // Returns 0 (not an HRESULT) if the pipe must not be reserved.
    virtual std::int32_t MayBeReserved() = 0;
    virtual HRESULT Reserved17() = 0;
    virtual HRESULT Reserved18() = 0;
    virtual HRESULT Reserved19() = 0;
    virtual HRESULT Reserved20() = 0;
    virtual HRESULT Reserved21() = 0;
    // Both count for the pipe's rank among all peers. The second is also its rate, in bytes per second.
    virtual HRESULT GetFirstRankValue(std::uint32_t* value) = 0;
    virtual HRESULT GetPeerRate(std::uint32_t* rate) = 0;
};
