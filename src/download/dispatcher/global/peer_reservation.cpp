/*
 * Decides which pipes are reserved. When the clock is due, refresh gathers the reservable pipes of
 * all tasks, ranks them together, and sets or withdraws the mark on each ranked one. The first
 * always_reserved_ keep it unconditionally; those after them need a good average rate.
 */
#include "download/dispatcher/global/peer_reservation.h"

#include "download/dispatcher/wrappers/resource_wrapper.h"
#include "interfaces/dispatcher/peer_pipe.h"
#include "plugin_support/host_access/setting.h"
#include "plugin_support/host_access/stat_data.h"

namespace wendle {
namespace {

constexpr const char* section = "global_dispatcher";

struct ranked_peer {
    std::uint64_t rank;
    std::uint32_t rate;
    com_ptr<data_pipe_wrapper> pipe;
};

std::uint32_t read_interval() {
    const std::int32_t seconds =
        plugin_support::module_setting.get_int(section, "reserve_tracker_peer_interval", 5);
    return static_cast<std::uint32_t>(std::clamp(seconds, 0, 86'400)) * 1000;
}

std::size_t read_limit(const char* key, std::int64_t fallback, std::int64_t min, std::int64_t max) {
    return std::clamp(plugin_support::module_stat_data.get_int64(section, key, fallback), min, max);
}

// Appends the pipe, unless it must not be reserved.
void rank(const com_ptr<data_pipe_wrapper>& pipe, std::vector<ranked_peer>& peers) {
    std::uint32_t first_value = 0;
    std::uint32_t rate = 0;
    if (const auto peer = com_ptr<IDataPipe>(&pipe->pipe()).as<IPeerPipe>()) {
        // A pipe left out here is not ranked, so refresh does not touch its mark.
        if (peer->MayBeReserved() == 0) return;
        peer->GetFirstRankValue(&first_value);
        peer->GetPeerRate(&rate);
    } else {
        pipe->update_speeds();
        first_value = std::max(pipe->speed().current_speed(), 0);
    }
    // The summed values fill the upper 32 bits, capped to fit there, so the byte counts added
    // below mainly separate pipes with equal values.
    const std::uint64_t values = std::min(std::uint64_t{first_value} + rate, std::uint64_t{UINT32_MAX});
    peers.push_back({(values << 32) + pipe->extra_bytes() + pipe->speed().received_bytes(), rate, pipe});
}

} // namespace

peer_reservation::peer_reservation()
    : clock_(read_interval()), always_reserved_(read_limit("min_reserve_tracker_peer", 10, 2, 30)),
      most_reserved_(read_limit("max_reserve_tracker_peer", 20, 5, 50)) {}

void peer_reservation::refresh(const std::vector<task_dispatcher*>& tasks) {
    constexpr std::uint64_t good_rate = 10'240; // bytes per second
    if (!clock_.due()) return;
    clock_.touch();

    std::vector<ranked_peer> peers;
    for (task_dispatcher* task : tasks)
        for (const auto& pipe : task->get_reservable_pipes()) rank(pipe, peers);
    std::ranges::stable_sort(peers, std::greater{}, &ranked_peer::rank);

    std::uint64_t rate_sum = 0;
    std::uint64_t rates = 0;
    for (std::size_t n = 0; n < peers.size(); ++n) {
        rate_sum += peers[n].rate;
        rates += peers[n].rate != 0;
        // The average covers the rates other than 0 up to this peer. With the default limits, ten
        // peers at 12,000 and an eleventh at 1,000 average 11,000, so the eleventh is reserved; a
        // twelfth at 1,000 lowers that to 10,166 and is not.
        const bool is_good = n < most_reserved_ && rates > 0 && rate_sum / rates >= good_rate;
        peers[n].pipe->set_reserved(n < always_reserved_ || is_good);
    }
}

} // namespace wendle
