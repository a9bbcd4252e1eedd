#pragma once

#include "interfaces/servers/p2p_statistic.h"
#include "platform/com/com_object.h"
#include "plugin_support/base/speed_calculator.h"
#include "plugin_support/ranges/range_queue.h"

#include <array>
#include <set>
#include <string>

namespace corvale {

// The traffic with peers of one kind in one direction.
class traffic_meter {
public:
    explicit traffic_meter(std::uint32_t stored_maximum) : stored_maximum(stored_maximum) {}
    void add(std::uint32_t count);

    std::uint32_t times = 0;
    std::uint32_t bytes = 0; // wraps
    std::uint32_t run_maximum = 0;
    std::uint32_t stored_maximum; // of earlier runs

private:
    plugin_support::speed_calculator speed_{10, 500};
};

// The figures that are kept both for one run and for the lifetime of the installation. Times are in seconds.
struct traffic_totals {
    std::uint32_t online_time = 0;
    std::uint32_t upload_time = 0; // during which at least one upload was running
    std::uint32_t download_time = 0;
    std::uint64_t received_bytes = 0;
    std::uint64_t sent_bytes = 0;
    std::uint32_t upload_count = 0; // distinct peers that got data, by what they gave in return
    std::uint32_t pure_upload_count = 0;
    std::uint32_t up_down_count = 0;
};

// The process's counters of traffic with peers. The lifetime figures are read from the library's stat_data at
// construction, and do not change before Save.
class CP2pStatistic final : public platform::com_object<IP2pStatistic> {
public:
    CP2pStatistic();
    // Stores the run's figures and adds them to the lifetime figures. Call it once, at the end of the run.
    void Save();

    HRESULT OnSend(peer_traffic kind, std::uint32_t bytes) override;
    HRESULT OnReceive(peer_traffic kind, std::uint32_t bytes) override;
    HRESULT GetSpeedMax(peer_traffic kind, traffic_direction direction, bool lifetime,
                        std::uint32_t* speed) override;
    HRESULT ClearSpeedMax(peer_traffic kind, traffic_direction direction, bool lifetime) override;
    HRESULT AddPureUploadPeer(std::uint32_t length, const char* peer) override;
    HRESULT AddUpDownPeer(std::uint32_t length, const char* peer) override;
    HRESULT OnUpload(std::uint64_t start, std::uint64_t length, std::uint32_t bytes) override;
    HRESULT OnDownload(std::uint64_t start, std::uint64_t length, std::uint32_t bytes) override;
    HRESULT GetOnlineTime(bool lifetime, std::uint32_t* seconds) override;
    HRESULT GetRecvBytes(bool lifetime, std::uint64_t* bytes) override;
    HRESULT GetSendBytes(bool lifetime, std::uint64_t* bytes) override;
    HRESULT GetUploadTime(std::uint32_t* seconds) override;
    HRESULT GetDownloadTime(std::uint32_t* seconds) override;
    HRESULT GetUploadCount(bool lifetime, std::uint32_t* peers) override;
    HRESULT GetUpDownCount(std::uint32_t* peers) override;

private:
    traffic_meter& meter(peer_traffic kind, traffic_direction direction);
    std::uint32_t run_seconds() const;
    traffic_totals run_totals() const;
    void MergeRunTotals(const traffic_totals& run);

    std::array<traffic_meter, 6> meters_; // for each kind: send, receive
    traffic_totals lifetime_;

    // This run's.
    const std::uint64_t start_tick_;
    std::uint64_t received_bytes_ = 0;
    std::uint64_t sent_bytes_ = 0;
    plugin_support::range_queue uploads_; // the times in ms at which uploads were running
    plugin_support::range_queue downloads_;
    std::set<std::string> pure_upload_peers_;
    std::set<std::string> up_down_peers_;
    std::set<std::string> all_upload_peers_; // the union of the two
};

} // namespace corvale
