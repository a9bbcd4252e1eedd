#pragma once

#include "download/tasks/sub_task/sub_task_events.h"
#include "download/tasks/sub_task/sub_task_parameters.h"
#include "interfaces/tasks/peer_modules.h"

#include <array>

namespace ferrant {

// The values of IP2spSubTask2::AddPeer and AddPeerEx.
using peer_record = std::array<std::intptr_t, 7>;
using extended_peer_record = std::array<std::intptr_t, 11>;

// The part of one run of a P2SP sub-task that fetches from peers. Only the optional peer module can make it;
// without it everything here does nothing. Frame thread only.
class sub_task_peers {
public:
    // What the part needs to know of the range.
    struct known_range {
        std::optional<content_id> cid;
        std::optional<content_id> gcid;
        std::uint32_t server_count = 0;
        hub_peer_values values;
    };

    // All must outlive it.
    sub_task_peers(const sub_task_parameters& parameters, IP2pQueryResParam& sub_task,
                   sub_task_events& events)
        : parameters_(parameters), sub_task_(sub_task), events_(events) {}

    // Has the part made if there is none, peers are enabled, and size and GCID are known.
    void start(const known_range& range);
    void close();
    IPeerSubTask* part() const { return part_.get(); }

    // Lets the part fetch, or holds it back.
    void set_active(bool active);
    void add(const peer_record& peer) const;
    void add(const extended_peer_record& peer) const;

    // Each returns zeros without a part.
    std::uint32_t source_count() const;
    std::uint32_t count_downloading() const;
    resource_info_ex::totals totals() const;

private:
    const sub_task_parameters& parameters_;
    IP2pQueryResParam& sub_task_;
    sub_task_events& events_;
    com_ptr<IPeerSubTask> part_;
    std::int32_t active_values_[2] = {}; // that a part which may fetch has
};

} // namespace ferrant
