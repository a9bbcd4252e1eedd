#pragma once

#include "download/dispatcher/global/bandwidth_detector.h"
#include "download/dispatcher/global/connection_limits.h"
#include "download/dispatcher/global/network_condition.h"
#include "download/dispatcher/global/peer_budget.h"
#include "download/dispatcher/global/peer_reservation.h"
#include "download/dispatcher/global/speed_trend.h"
#include "download/dispatcher/last_tick_wrapper.h"
#include "interfaces/com/com_ptr.h"
#include "interfaces/frame/speed_limit.h"
#include "plugin_support/com/lock.h"
#include "plugin_support/framework_client/timeout_handler.h"

#include <atomic>
#include <optional>
#include <vector>

namespace wendle {

// The host's limit on all downloads, from Load to Unload. Null counts as unlimited.
inline com_ptr<ISpeedLimit> download_limit_holder;

// Looks at all running tasks together. In a cycle, which runs on a timer and on demand, it adds up their
// speeds and opens those of their pipes whose retry is due. If there is a limit on the connections to peers,
// it also closes what is over that. Cycles never nest.
//
// Speeds are in bytes per second, with -1 for unknown. Frame thread only, unless a function says otherwise.
class global_dispatcher final : plugin_support::timeout_handler {
public:
    // Returns the library's one instance. The first call creates it and starts its timer.
    static global_dispatcher& instance();
    // No task may be left.
    static void destroy_instance();

    // A task is borrowed until it is removed.
    void add_task(task_dispatcher* task);
    void remove_task(task_dispatcher* task);

    // Runs a cycle. Without `force` the request is dropped if the last cycle has only just ended, or if
    // cycles would take more than 5 % of the time.
    void dispatch_now(bool force);

    // These four may be called on any thread.
    connection_limits& limits() { return limits_; }
    // Passes the user's limit (-1 for none) to every task, on the calling thread.
    void set_download_speed_limit(std::int32_t limit);
    // 1 makes the cycles follow the network condition and apply the limit on connections to peers. Otherwise
    // may_add_connection never refuses.
    void set_connection_optimization(std::int32_t mode) { enable_connection_optimization_ = mode == 1; }
    // Returns the sum of the tasks' speeds in the last cycle; 0 before the first.
    std::int32_t get_total_download_speed() const { return total_download_speed_; }

    // Returns false if the tasks have as many connections to peers over UDP as the user allows.
    bool has_room_for_peer() const;

    // Returns false if one more connection to a source that has some would make no task faster: the download
    // limit is reached, or the local network is congested. If that is moderate, returns true now and then.
    bool may_add_connection();

    // What the last cycle found.
    const network_condition& network() const { return network_; }
    const bandwidth_detector& bandwidth() const { return bandwidth_; }
    bool speed_limited() const { return speed_limited_; } // the total has reached 90 % of the download limit

    // Each returns the sum over the tasks, or -1 if no task knows its speed.
    std::int32_t get_latest_period_speed() const;
    std::int32_t get_average_speed() const;
    // Returns the trend of the total speed, which is computed at most every 1.8 s.
    speed_trend get_speed_trend();

private:
    enum class cycle_phase { none, choosing, opening };
    struct cycle_times {
        std::uint64_t end;      // tick
        std::uint64_t duration; // ms
    };

    global_dispatcher();

    void on_timeout(std::uint32_t timer_id) override;
    void dispatch();
    void gather_figures();
    void open_due_pipes();
    peer_budget make_peer_budget();
    std::uint32_t effective_download_limit() const;
    std::size_t open_limit_per_task() const;
    // Returns the sum of one of the speeds of the tasks, or -1 if none of them knows it.
    std::int32_t sum_of(std::int32_t (task_dispatcher::*speed)() const) const;

    const std::uint32_t connect_dispatch_interval_; // ms
    const std::uint32_t max_open_count_each_task_;
    connection_limits limits_;
    std::atomic<std::uint32_t> download_speed_limit_;
    std::atomic<bool> enable_connection_optimization_;

    plugin_support::mutex tasks_lock_;    // held to change tasks_, and to read it on another thread
    std::vector<task_dispatcher*> tasks_; // in the order of registration

    peer_reservation reservation_;

    cycle_phase phase_ = cycle_phase::none;
    std::optional<cycle_times> last_cycle_;

    std::atomic<std::int32_t> total_download_speed_ = 0;
    bool speed_limited_ = false;
    std::uint64_t last_added_connection_ = 0; // tick
    network_condition network_;
    bandwidth_detector bandwidth_;
    speed_trend speed_trend_ = speed_trend::unknown;
    last_tick_wrapper trend_clock_{1800};
};

} // namespace wendle
