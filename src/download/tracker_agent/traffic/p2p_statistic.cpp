#include "download/tracker_agent/traffic/p2p_statistic.h"

#include "platform/threads/clock.h"
#include "plugin_support/host_access/stat_data.h"

#include <algorithm>
#include <limits>

namespace corvale {
namespace {

using plugin_support::module_stat_data;

// The stored names of the meters, in their order.
constexpr std::array<const char*, 6> meter_names = {
    "same_nat_tcp_send", "same_nat_tcp_recv", "diff_nat_tcp_send",
    "diff_nat_tcp_recv", "udp_send",          "udp_recv",
};

std::uint32_t read_number(const char* section, const std::string& key) {
    return static_cast<std::uint32_t>(module_stat_data.get_int(section, key, 0));
}

void write_number(const char* section, const std::string& key, std::uint32_t value) {
    module_stat_data.set_int64(section, key, static_cast<std::int32_t>(value)); // stored with its sign
}

traffic_meter load_meter(std::size_t index) {
    return traffic_meter(read_number("p2p_io", std::string(meter_names[index]) + "_speed_max"));
}

traffic_totals load_totals(const char* section) {
    const auto bytes = [&](const char* key) {
        return static_cast<std::uint64_t>(module_stat_data.get_int64(section, key, 0));
    };
    return {
        .online_time = read_number(section, "on_line_time"),
        .upload_time = read_number(section, "upload_time"),
        .download_time = read_number(section, "download_time"),
        .received_bytes = bytes("total_recv_bytes"),
        .sent_bytes = bytes("total_send_bytes"),
        .upload_count = read_number(section, "upload_count"),
        .pure_upload_count = read_number(section, "pure_upload_count"),
        .up_down_count = read_number(section, "up_down_count"),
    };
}

void save_totals(const char* section, const traffic_totals& totals) {
    write_number(section, "on_line_time", totals.online_time);
    module_stat_data.set_int64(section, "total_recv_bytes", static_cast<std::int64_t>(totals.received_bytes));
    module_stat_data.set_int64(section, "total_send_bytes", static_cast<std::int64_t>(totals.sent_bytes));
    write_number(section, "upload_time", totals.upload_time);
    write_number(section, "download_time", totals.download_time);
    write_number(section, "upload_count", totals.upload_count);
    write_number(section, "pure_upload_count", totals.pure_upload_count);
    write_number(section, "up_down_count", totals.up_down_count);
}

std::uint32_t size_of(const std::set<std::string>& peers) {
    return static_cast<std::uint32_t>(peers.size());
}

} // namespace

void traffic_meter::add(std::uint32_t count) {
    ++times;
    bytes += count;
    speed_.add_bytes(count);
    constexpr std::uint64_t highest = std::numeric_limits<std::uint32_t>::max();
    run_maximum = std::max(run_maximum, static_cast<std::uint32_t>(std::min(speed_.get_speed(), highest)));
}

CP2pStatistic::CP2pStatistic()
    : meters_{load_meter(0), load_meter(1), load_meter(2), load_meter(3), load_meter(4), load_meter(5)},
      lifetime_(load_totals("p2p_overall")), start_tick_(platform::tick64()) {}

void CP2pStatistic::Save() {
    for (std::size_t i = 0; i < meters_.size(); ++i) {
        const traffic_meter& meter = meters_[i];
        const std::string name = meter_names[i];
        write_number("p2p_io_once", name + "_times", meter.times);
        module_stat_data.set_int64("p2p_io_once", name + "_bytes", meter.bytes);
        write_number("p2p_io_once", name + "_speed_max", meter.run_maximum);
        write_number("p2p_io", name + "_speed_max", std::max(meter.stored_maximum, meter.run_maximum));
    }
    const traffic_totals run = run_totals();
    save_totals("p2p_overall_once", run);
    MergeRunTotals(run);
    save_totals("p2p_overall", lifetime_);
}

traffic_meter& CP2pStatistic::meter(peer_traffic kind, traffic_direction direction) {
    return meters_[static_cast<std::size_t>(kind) * 2 + static_cast<std::size_t>(direction)];
}

std::uint32_t CP2pStatistic::run_seconds() const {
    return static_cast<std::uint32_t>((platform::tick64() - start_tick_) / 1000);
}

traffic_totals CP2pStatistic::run_totals() const {
    return {
        .online_time = run_seconds(),
        .upload_time = static_cast<std::uint32_t>(uploads_.total_length() / 1000),
        .download_time = static_cast<std::uint32_t>(downloads_.total_length() / 1000),
        .received_bytes = received_bytes_,
        .sent_bytes = sent_bytes_,
        .upload_count = size_of(all_upload_peers_),
        .pure_upload_count = size_of(pure_upload_peers_),
        .up_down_count = size_of(up_down_peers_),
    };
}

void CP2pStatistic::MergeRunTotals(const traffic_totals& run) {
    lifetime_.online_time += run.online_time;
    lifetime_.upload_time += run.upload_time;
    lifetime_.download_time += run.download_time;
    lifetime_.received_bytes += run.received_bytes;
    lifetime_.sent_bytes += run.sent_bytes;
    lifetime_.upload_count += run.upload_count;
    lifetime_.pure_upload_count += run.pure_upload_count;
    lifetime_.up_down_count += run.up_down_count;
}

HRESULT CP2pStatistic::OnSend(peer_traffic kind, std::uint32_t bytes) {
    meter(kind, traffic_direction::send).add(bytes);
    return S_OK;
}

HRESULT CP2pStatistic::OnReceive(peer_traffic kind, std::uint32_t bytes) {
    meter(kind, traffic_direction::receive).add(bytes);
    return S_OK;
}

HRESULT CP2pStatistic::GetSpeedMax(peer_traffic kind, traffic_direction direction, bool lifetime,
                                   std::uint32_t* speed) {
    const traffic_meter& from = meter(kind, direction);
    *speed = lifetime ? std::max(from.run_maximum, from.stored_maximum) : from.run_maximum;
    return S_OK;
}

HRESULT CP2pStatistic::ClearSpeedMax(peer_traffic kind, traffic_direction direction, bool lifetime) {
    traffic_meter& cleared = meter(kind, direction);
    (lifetime ? cleared.stored_maximum : cleared.run_maximum) = 0;
    return S_OK;
}

HRESULT CP2pStatistic::AddPureUploadPeer(std::uint32_t length, const char* peer) {
    return platform::catch_bad_alloc([&] {
        const std::string text(peer, length);
        pure_upload_peers_.insert(text);
        all_upload_peers_.insert(text);
    });
}

HRESULT CP2pStatistic::AddUpDownPeer(std::uint32_t length, const char* peer) {
    return platform::catch_bad_alloc([&] {
        const std::string text(peer, length);
        up_down_peers_.insert(text);
        all_upload_peers_.insert(text);
    });
}

HRESULT CP2pStatistic::OnUpload(std::uint64_t start, std::uint64_t length, std::uint32_t bytes) {
    sent_bytes_ += bytes;
    return platform::catch_bad_alloc([&] { uploads_.add_range({start, length}); });
}

HRESULT CP2pStatistic::OnDownload(std::uint64_t start, std::uint64_t length, std::uint32_t bytes) {
    received_bytes_ += bytes;
    return platform::catch_bad_alloc([&] { downloads_.add_range({start, length}); });
}

HRESULT CP2pStatistic::GetOnlineTime(bool lifetime, std::uint32_t* seconds) {
    return *seconds = lifetime ? lifetime_.online_time : run_seconds(), S_OK;
}

HRESULT CP2pStatistic::GetRecvBytes(bool lifetime, std::uint64_t* bytes) {
    return *bytes = lifetime ? lifetime_.received_bytes : received_bytes_, S_OK;
}

HRESULT CP2pStatistic::GetSendBytes(bool lifetime, std::uint64_t* bytes) {
    return *bytes = lifetime ? lifetime_.sent_bytes : sent_bytes_, S_OK;
}

HRESULT CP2pStatistic::GetUploadTime(std::uint32_t* seconds) {
    return *seconds = lifetime_.upload_time, S_OK;
}

HRESULT CP2pStatistic::GetDownloadTime(std::uint32_t* seconds) {
    return *seconds = lifetime_.download_time, S_OK;
}

HRESULT CP2pStatistic::GetUploadCount(bool lifetime, std::uint32_t* peers) {
    return *peers = lifetime ? lifetime_.upload_count : size_of(all_upload_peers_), S_OK;
}

HRESULT CP2pStatistic::GetUpDownCount(std::uint32_t* peers) {
    return *peers = lifetime_.up_down_count, S_OK;
}

} // namespace corvale
