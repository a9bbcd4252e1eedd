#pragma once

#include "download/dispatcher/speed/pipe_speed_meter.h"
#include "download/dispatcher/statistics/pipe_history.h"
#include "download/dispatcher/wrappers/pipe_ranges.h"
#include "download/dispatcher/wrappers/retry_state.h"
#include "interfaces/dispatcher/data_pipe_events.h"
#include "platform/com/com_object.h"

#include <memory>
#include <vector>

namespace wendle {

class dispatcher;
class resource_wrapper;

// The bytes that all pipes have received since the library was loaded. Frame thread only.
inline std::uint64_t total_download_bytes = 0;

enum class connect_state {
    connect_waiting, // may be opened when its retry is due
    tl_connecting,   // opened; has not sent a request on this connection
    al_connecting,   // has sent one, and has no data yet
    connected,
    idle, // closed; only the connect step makes it wait again
};

enum class pipe_idle_cause { init, surplus, tl_failed, al_failed, data_failed, longtime_no_data };

// The dispatcher's view of one pipe, and the sink of its events: its state, failures, speed and ranges.
//
// Opening, closing or assigning may raise the pipe's events and reach the task engine, which may then remove
// any pipe or resource. So callers hold a reference across such a call. A removed wrapper is harmless: it is
// idle, has no ranges, and ignores all that is asked of it.
class data_pipe_wrapper final : public platform::com_object<IDataPipeEvents> {
public:
    // For resource_wrapper, which also advises and unadvises the wrapper.
    data_pipe_wrapper(IDataPipe* pipe, std::shared_ptr<resource_wrapper> resource);
    void set_removed();
    bool removed() const { return removed_; }

    IDataPipe& pipe() const { return *pipe_; }
    resource_wrapper& resource() const { return *resource_; }

    // Opens the pipe, closing it first if it is open. Makes it idle instead if its retries are exhausted.
    void open();
    // Closes the pipe if it is open, which drops its ranges.
    void close_to_idle(pipe_idle_cause cause = pipe_idle_cause::init);
    // Closes the pipe to save a connection, unless it is reserved or a server's that must stay open.
    void close_surplus();
    void set_reserved(bool reserved) { reserved_ = reserved; }
    // Makes an idle pipe wait for its retry.
    void return_to_waiting();
    // Takes a pipe that is new to the dispatcher as open and delivering.
    void set_connected();

    connect_state state() const { return state_; }
    pipe_idle_cause idle_cause() const { return idle_cause_; }
    bool is_new() const { return state_ == connect_state::connect_waiting && !ever_opened_; }
    bool is_due() const { return state_ == connect_state::connect_waiting && retry_.due(); }
    // Returns true if its connection stands, whether or not it has brought data.
    bool tl_connected() const { return tl_connected_; }
    bool is_tcp() const;
    bool is_receiving() const { return state_ == connect_state::connected && !has_no_ranges(); }
    // Returns the milliseconds from the start of its last connection to the first data, less the time that it
    // waited for work.
    std::optional<std::uint32_t> connect_time() const;

    // Counts a failure that the pipe did not report, and schedules the retry.
    void charge_retry();
    // Gives a pipe that has been silent for too long a new connection, for which it loses its ranges, unless
    // it must stay open. The new one may be silent for longer, because some servers pause in every answer.
    void reopen_if_stalled();
    bool retries_exhausted() const;
    std::int32_t last_error() const { return last_error_; } // of the last failure that the pipe reported

    // Returns the state of the last reload, with the assignments since.
    const pipe_ranges& ranges() const { return ranges_; }
    bool has_no_ranges() const { return ranges_.assigned.ranges().empty(); }
    void reload_ranges(std::uint64_t file_size);
    // Replaces what the pipe fetches. An empty set stops it.
    void assign_ranges(const plugin_support::range_queue& ranges);

    // Returns the tick of its last data, or of the last good reason to have none.
    std::uint64_t silent_since() const { return silent_since_; }

    const pipe_history& history() const { return history_; }
    // Returns the bytes that the pipe has noticed beside those it has received.
    std::uint64_t extra_bytes() const { return extra_bytes_; }
    const pipe_speed_meter& speed() const { return speed_; }
    void update_speeds() { speed_.update(is_receiving()); }
    // Rates how much opening the pipe is worth, by its speed or what its resource expects. Every failure
    // halves the score.
    std::uint32_t compute_score();
    std::uint32_t score() const { return score_; } // as last computed

    // Counts one more connect step in which the pipe had nothing to do, and returns their number.
    std::uint32_t increment_idle_count() { return ++idle_count_; }
    void clear_idle_count() { idle_count_ = 0; }

private:
    HRESULT OnOpened() override { return S_OK; }
    HRESULT OnIdle() override { return S_OK; }
    HRESULT OnTransportConnecting() override;
    HRESULT OnTransportConnected() override;
    HRESULT OnApplicationConnecting() override;
    HRESULT OnConnected() override;
    HRESULT OnClosed() override;
    HRESULT OnFailed(std::int32_t error) override;
    HRESULT OnData(std::uint64_t position, std::uint64_t length) override;
    HRESULT OnRangeNotice(std::uint64_t, std::uint64_t length) override {
        return extra_bytes_ += length, S_OK;
    }
    HRESULT OnReadFinished() override;
    HRESULT OnDataOutsideRanges(std::uint64_t, std::uint64_t) override { return S_OK; }

    // Each changes the wrapper's state and makes no call to the pipe.
    void enter_idle(pipe_idle_cause cause);
    pipe_idle_cause count_failure();

    bool is_stalled() const;
    void nudge_global();
    std::uint64_t base_score() const;

    const com_ptr<IDataPipe> pipe_;
    const std::shared_ptr<resource_wrapper> resource_;
    bool removed_ = false;
    bool reserved_ = false; // for the global dispatcher

    connect_state state_ = connect_state::connect_waiting;
    pipe_idle_cause idle_cause_ = pipe_idle_cause::init;
    std::uint32_t idle_count_ = 0;
    bool ever_opened_ = false;
    bool opened_ = false; // Open was called, and Close not yet
    bool tl_connected_ = false;

    std::uint64_t phase_start_ = 0; // tick at which tl_connecting or al_connecting began
    std::optional<std::uint32_t> tl_time_;
    std::optional<std::uint32_t> al_time_;
    std::uint64_t silent_since_ = 0; // tick of the last data, or of the last good reason to have none
    std::uint32_t patience_ = 1;     // how many times the resource's silence limit it may be silent

    retry_state retry_;
    std::int32_t last_error_ = 0;
    pipe_ranges ranges_;
    pipe_speed_meter speed_;
    pipe_history history_;
    std::uint64_t extra_bytes_ = 0;
    std::uint32_t score_ = 0;
};

using pipe_wrappers = std::vector<com_ptr<data_pipe_wrapper>>;

} // namespace wendle
