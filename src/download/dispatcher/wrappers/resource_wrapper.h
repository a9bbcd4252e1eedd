#pragma once

#include "download/dispatcher/wrappers/data_pipe_wrapper.h"
#include "interfaces/dispatcher/resource.h"

#include <string>

namespace wendle {

class wrapper_manager;

// The figures of one resource's pipes together. Each is -1 while no pipe knows its own.
struct resource_aggregates {
    std::int32_t total_speed = 0;
    std::int32_t max_speed = unknown_speed;
    std::int32_t max_connect_avg_speed = unknown_speed;
    std::int32_t avg_connect_time = -1; // ms
    // The highest ever seen, also of pipes that are gone.
    std::int32_t peak_speed = unknown_speed;
    std::int32_t best_speed = unknown_speed;
};

// The dispatcher's record of one source of a task: its pipes, and whether it may have another. Each pipe is
// also listed by the manager, and that of a server is counted for its host.
//
// Callers hold a reference across calls that make or remove pipes, in which the task engine may remove the
// resource. It then has no pipes and gets none.
class resource_wrapper : public std::enable_shared_from_this<resource_wrapper> {
public:
    // For wrapper_manager, which calls `detach` before it forgets the wrapper. That closes all pipes.
    resource_wrapper(IResource* resource, wrapper_manager& manager);
    void detach();
    bool removed() const { return !manager_; }
    // Returns the manager of a resource that is not removed.
    wrapper_manager& manager() const { return *manager_; }

    IResource& resource() const { return *resource_; }
    // Returns the text that identifies the source. It may hold a session id, so it is not for logs.
    const std::string& text() const { return text_; }
    const std::string& host_name() const { return host_; }
    bool is_origin() const { return is_origin_; }
    std::int32_t kind() const { return kind_; } // see resource_kind
    bool is_server() const { return kind_ < first_peer_kind; }
    // Returns true for a peer of the download service's own network.
    bool is_plain_peer() const { return !is_server() && kind_ < first_bt_peer_kind; }
    bool is_same_nat_peer() const { return !is_server() && nat_relation_ == 1; }
    std::int32_t speed_hint() const; // bytes per second, or IResource::no_hint
    std::int32_t usable_score();
    std::int32_t level();
    std::int32_t use_priority();
    // Returns the milliseconds that its pipes may be silent, or 0 for no limit.
    std::int32_t silence_limit() const;
    retry_rules get_retry_rules() const;
    // Returns the seconds over which the speed of its pipes is measured.
    std::int32_t speed_window() const;
    // Returns the score of a pipe of unknown speed.
    std::int64_t default_score() const;

    // Returns a copy, in the order of creation.
    pipe_wrappers pipes() const { return pipes_; }
    std::size_t pipe_count() const { return pipes_.size(); }
    // Returns true if it has ever had a pipe that it made for the dispatcher.
    bool has_made_pipe() const { return has_made_pipe_; }

    // Sums up the pipes' speeds, as they were last updated.
    const resource_aggregates& refresh_aggregates();

    // Returns true if the resource, its pipes, the task and the host all allow one more pipe.
    bool can_open_more() const;
    // Makes a pipe that is not open yet. Returns null if no more is allowed or the resource gives none.
    com_ptr<data_pipe_wrapper> open_one_pipe();
    // Adopts a pipe that was made elsewhere. Returns null if the host has enough.
    com_ptr<data_pipe_wrapper> wrap_pipe(IDataPipe* pipe);
    // Each forgets one of its pipes. Removing also has the resource close it.
    void remove_pipe_wrapper(data_pipe_wrapper& pipe);
    void detach_pipe_wrapper(data_pipe_wrapper& pipe);
    // Removes some of its pipes, and from now on allows only as many as are left, but always one.
    void remove_pipe_wrappers(const pipe_wrappers& pipes);
    // Allows one pipe fewer from now on, but always one.
    void lower_allowance() { pipe_allowance_ = std::max(pipe_allowance_ - 1, 1); }

private:
    com_ptr<data_pipe_wrapper> create_wrapper(IDataPipe* pipe);
    bool is_below_own_limits() const;
    bool host_has_room() const; // peers have no host to share

    const com_ptr<IResource> resource_;
    wrapper_manager* manager_; // null once removed
    pipe_wrappers pipes_;
    std::int32_t pipe_allowance_;
    bool has_made_pipe_ = false;
    resource_aggregates aggregates_;

    // What the resource said when it was added.
    std::int32_t kind_ = kind_http;
    std::int32_t nat_relation_ = 0;
    std::string text_;
    std::string host_;
    std::int32_t speed_hint_;
    const bool is_origin_;
    // What it may say at any time.
    std::int32_t usable_score_;
    std::uint8_t level_ = IResource2::not_set;
    std::uint8_t use_priority_ = IResource2::not_set;
};

using resource_wrappers = std::vector<std::shared_ptr<resource_wrapper>>;

} // namespace wendle
