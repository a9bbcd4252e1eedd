#pragma once

#include "interfaces/com/unknown.h"

enum class peer_traffic : std::int32_t { same_nat_tcp = 0, diff_nat_tcp = 1, udp = 2 };
enum class traffic_direction : std::int32_t { send = 0, receive = 1 };

// Counts the traffic with peers. Where a method has the flag `lifetime`, it returns the figure of all earlier
// runs, and without it that of this run. Speeds are in bytes per second, spans in ms. Frame thread only; all
// methods return S_OK.
struct IP2pStatistic : IUnknown {
    static constexpr guid iid = "{BA3B7233-3DAB-4D23-9EC4-8AF5A723F27C}"_guid;

    virtual HRESULT OnSend(peer_traffic kind, std::uint32_t bytes) = 0;
    virtual HRESULT OnReceive(peer_traffic kind, std::uint32_t bytes) = 0;
    // The highest short-term speed; with `lifetime`, that of this and all earlier runs.
    virtual HRESULT GetSpeedMax(peer_traffic kind, traffic_direction direction, bool lifetime,
                                std::uint32_t* speed) = 0;
    virtual HRESULT ClearSpeedMax(peer_traffic kind, traffic_direction direction, bool lifetime) = 0;
    virtual HRESULT AddPureUploadPeer(std::uint32_t length, const char* peer) = 0;
    virtual HRESULT AddUpDownPeer(std::uint32_t length, const char* peer) = 0;
    virtual HRESULT OnUpload(std::uint64_t start, std::uint64_t length, std::uint32_t bytes) = 0;
    virtual HRESULT OnDownload(std::uint64_t start, std::uint64_t length, std::uint32_t bytes) = 0;
    virtual HRESULT GetOnlineTime(bool lifetime, std::uint32_t* seconds) = 0;
    virtual HRESULT GetRecvBytes(bool lifetime, std::uint64_t* bytes) = 0;
    virtual HRESULT GetSendBytes(bool lifetime, std::uint64_t* bytes) = 0;
    // The remaining ones have only figures of earlier runs, except for the number of peers that got data.
    virtual HRESULT GetUploadTime(std::uint32_t* seconds) = 0;
    virtual HRESULT GetDownloadTime(std::uint32_t* seconds) = 0;
    virtual HRESULT GetUploadCount(bool lifetime, std::uint32_t* peers) = 0;
    virtual HRESULT GetUpDownCount(std::uint32_t* peers) = 0;
};
