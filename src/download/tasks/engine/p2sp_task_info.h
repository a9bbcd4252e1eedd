#pragma once

#include "download/pipes/server_pipe.h"
#include "interfaces/dispatcher/task_info_for_dispatcher.h"

namespace ferrant {

// A task, or a P2SP sub-task, as the parts that fetch, correct and report see it. Frame thread only.
class p2sp_task_info {
public:
    // What the task has found out about its peers.
    struct peer_counts {
        std::uint32_t count = 0;
        bool flag = false;
    };
    enum query_flag : std::uint32_t { hub_query_answered = 8, tracker_query_answered = 16 };

    virtual source_statistics get_source_statistics() const = 0;
    virtual peer_counts get_peer_counts() const = 0;
    virtual std::uint32_t get_query_flags() const = 0;
    virtual std::string get_text() const = 0;

    // Takes resources out of the download: servers from the store, and peers from their modules.
    virtual void offer_resources(const std::vector<com_ptr<IResource>>& resources) = 0;

    // The pipe's resource has counted these bytes already.
    virtual void on_bytes_received(server_pipe& pipe, std::uint64_t count) = 0;
    // The first pipe may deliver.
    virtual void mark_data_started() = 0;

protected:
    ~p2sp_task_info() = default;
};

} // namespace ferrant
