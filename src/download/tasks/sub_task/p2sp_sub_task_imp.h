#pragma once

#include "download/tasks/sub_task/sub_task_peers.h"
#include "download/tasks/sub_task/sub_task_search.h"

namespace ferrant {

// The engine of one run of a P2SP sub-task: it brings together the servers, the peers and the search for
// both. The hub, a pipe or the dispatcher may be calling when the run is stopped, so destroy it only later.
// Frame thread only.
class p2sp_sub_task_imp final : private sub_task_search::listener {
public:
    // `sub_task` and `events` must exist until the run is stopped.
    p2sp_sub_task_imp(std::shared_ptr<sub_task_parameters> parameters, IP2pQueryResParam& sub_task,
                      sub_task_events& events)
        : parameters_(std::move(parameters)), servers_(parameters_, events),
          search_(*parameters_, servers_, events, *this), peers_(*parameters_, sub_task, events) {}

    void start();
    // Takes all that it has out of the caller's dispatcher. The figures stay.
    void stop();
    bool is_running() const { return is_running_; }

    sub_task_servers& servers() { return servers_; }
    const sub_task_servers& servers() const { return servers_; }
    sub_task_search& search() { return search_; }
    sub_task_peers& peers() { return peers_; }

    // Takes the size that the client believes. Once there is one, only the origin or the hub can bring about
    // another. Returns false if it is refused.
    bool set_file_size(std::uint64_t size);
    // Searches by the parameters' new content id. If the range had another one, its mirrors and peers go.
    void on_cid_changed();
    // Has the peer part made if that is possible by now.
    void start_peers();
    // Does that, and gives it one of the two peer records.
    void add_peer(const auto& peer) {
        start_peers();
        peers_.add(peer);
    }

    bool is_exhausted() const;
    sub_task_status get_status() const;
    source_statistics get_source_statistics() const;

private:
    void on_file_known() override { start_peers(); }

    const std::shared_ptr<sub_task_parameters> parameters_;
    bool is_running_ = false;
    sub_task_servers servers_;
    sub_task_search search_;
    sub_task_peers peers_;
};

} // namespace ferrant
