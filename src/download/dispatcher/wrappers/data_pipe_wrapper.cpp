/*
 * Follows one pipe through its states, from waiting over connecting to connected or idle, and
 * keeps its failures, speed and ranges in step. Requests come from the dispatcher, and the pipe's
 * events report how they went. Most events count only while `opened_` is set, so the code sets it
 * before opening the pipe and clears it before closing. Calls to the pipe may raise events or
 * remove the wrapper before they return, so state is changed first and `removed_` is checked again
 * where it matters.
 */
#include "download/dispatcher/wrappers/data_pipe_wrapper.h"

#include "download/dispatcher/dispatch_config.h"
#include "download/dispatcher/global/global_dispatcher.h"
#include "download/dispatcher/wrappers/wrapper_manager.h"
#include "platform/threads/clock.h"
#include "plugin_support/base/assertion.h"
#include "plugin_support/com/module_frame.h"
#include "plugin_support/ranges/list_setters.h"

#include <utility>

namespace wendle {
namespace {

constexpr std::uint32_t max_patience = 3;

std::uint32_t elapsed_since(std::uint64_t tick) {
    return static_cast<std::uint32_t>(platform::tick64() - tick);
}

} // namespace

data_pipe_wrapper::data_pipe_wrapper(IDataPipe* pipe, std::shared_ptr<resource_wrapper> resource)
    : pipe_(pipe), resource_(std::move(resource)), speed_(resource_->speed_window()) {}

void data_pipe_wrapper::set_removed() {
    removed_ = true;
    // The pipe itself is not closed here. With `opened_` cleared, a later `close_to_idle` will not
    // close it either.
    enter_idle(idle_cause_);
}

void data_pipe_wrapper::open() {
    if (removed_ || !resource_->resource().IsReady()) return;
    close_to_idle();
    // Closing may have reached the task engine, which may have removed this pipe.
    if (removed_) return;
    ever_opened_ = true;
    if (retries_exhausted()) return enter_idle(idle_cause_);
    // The state and `opened_` must be set before the call, because events raised inside it would
    // otherwise be ignored.
    state_ = connect_state::tl_connecting;
    opened_ = true;
    // If the pipe reports the failure itself during this call, `opened_` is already false and the
    // call below counts nothing, so one failure is not charged twice.
    const HRESULT result = pipe_->Open();
    // Without this, a pipe that refuses to open and raises no event would be connecting for ever.
    if (failed(result)) OnFailed(result);
}

void data_pipe_wrapper::close_to_idle(pipe_idle_cause cause) {
    if (!opened_) return;
    // Going idle first makes a nested close return at once, and keeps a failure raised inside
    // Close from being counted.
    enter_idle(cause);
    pipe_->Close();
}

void data_pipe_wrapper::close_surplus() {
    if (reserved_ || (resource_->is_server() && pipe_->MustStayOpen())) return;
    close_to_idle(pipe_idle_cause::surplus);
}

// Failures, the retry time and the measured speed survive this, so that the next attempt can be
// judged by them.
void data_pipe_wrapper::enter_idle(pipe_idle_cause cause) {
    state_ = connect_state::idle;
    idle_cause_ = cause;
    opened_ = tl_connected_ = false;
    ranges_.assigned.clear();
    ranges_.can_download.clear();
    ranges_.pipe_position = IDataPipe::no_position;
    speed_.on_closed();
}

void data_pipe_wrapper::return_to_waiting() {
    if (removed_) return;
    vorhelm_assert(state_ == connect_state::idle);
    state_ = connect_state::connect_waiting;
    idle_cause_ = pipe_idle_cause::init;
    idle_count_ = 0;
}

void data_pipe_wrapper::set_connected() {
    if (removed_) return;
    state_ = connect_state::connected;
    ever_opened_ = opened_ = tl_connected_ = true;
    silent_since_ = platform::tick64();
}

bool data_pipe_wrapper::is_tcp() const {
    // A pipe that does not set its transport counts as TCP.
    std::int32_t transport = IDataPipe::transport_tcp;
    pipe_->GetTransport(&transport);
    return transport == IDataPipe::transport_tcp;
}

bool data_pipe_wrapper::is_stalled() const {
    const std::int64_t limit = resource_->silence_limit();
    // With a limit of 20000 ms and a patience of 2, the pipe is stalled after more than 40000 ms
    // of silence. A limit of 0 or less turns the check off, and a pipe without assigned ranges is
    // never stalled.
    return is_receiving() && limit > 0 && elapsed_since(silent_since_) > limit * patience_;
}

std::optional<std::uint32_t> data_pipe_wrapper::connect_time() const {
    // Transport taking 80 ms and the first answer 120 ms give 200. The time between the two phases
    // is in neither, because `phase_start_` is set anew for the second.
    if (!tl_time_ || !al_time_ || !resource_->resource().IsReady()) return std::nullopt;
    return *tl_time_ + *al_time_;
}

void data_pipe_wrapper::charge_retry() {
    retry_.count(failure_kind::other);
    retry_.schedule_retry(resource_->get_retry_rules());
}

void data_pipe_wrapper::reopen_if_stalled() {
    if (!is_stalled() || pipe_->MustStayOpen()) return;
    // The patience grows from 1 to at most 3 and is not reset by a good connection.
    patience_ = std::min(patience_ + 1, max_patience);
    // The failure is charged before opening, so `open` sees the new count and leaves the pipe idle
    // if that was its last retry.
    charge_retry();
    open();
}

bool data_pipe_wrapper::retries_exhausted() const {
    return retry_.exhausted(resource_->get_retry_rules());
}

void data_pipe_wrapper::reload_ranges(std::uint64_t file_size) {
    if (removed_) return;
    ranges_ = pipe_ranges::read_from(*pipe_, file_size);
    // A pipe that must stay open is not blamed for its silence, so its clock starts again at each
    // reload.
    if (pipe_->MustStayOpen()) silent_since_ = platform::tick64();
}

void data_pipe_wrapper::assign_ranges(const plugin_support::range_queue& ranges) {
    if (removed_) return;
    // The pipe had nothing to fetch until now, so its silence so far does not count towards a
    // stall.
    if (has_no_ranges()) silent_since_ = platform::tick64();
    if (!ranges.ranges().empty()) clear_idle_count();
    ranges_.assigned = ranges; // before the call, in which the pipe may fail and lose them again
    const tagRANGE_ARRAY list = plugin_support::range_queue_to_array(ranges);
    pipe_->SetRanges(list.count, list.items);
}

std::uint32_t data_pipe_wrapper::compute_score() {
    const std::uint64_t score = std::min<std::uint64_t>(base_score(), UINT32_MAX);
    // A base of 20480 with 3 failures gives 2560. The base is first limited to 32 bits, so a shift
    // by 32 yields 0; a shift by 64 or more would be undefined.
    return score_ = static_cast<std::uint32_t>(score >> std::min(retry_.failure_sum(), 32u));
}

std::uint64_t data_pipe_wrapper::base_score() const {
    const dispatch_config& config = dispatch_config::instance();
    if (config.use_new_global_dispatcher_strategy)
        return std::int64_t{resource_->use_priority()} * resource_->level();
    // The speed outlasts its connection, so a closed pipe is rated by what it last achieved. Only
    // one that was never measured takes the resource's default.
    if (speed_.current_speed() == unknown_speed) return resource_->default_score();
    // The speed counts in whole units of 1024 bytes per second, so a slower pipe scores 0. The
    // product is formed in 64 bits to avoid overflow.
    return std::int64_t{speed_.current_speed() / 1024} * config.calc_speed_pipe_score_fator;
}

// The events count only while the pipe is open. One may still come after that, if the pipe was closed or
// removed from inside the event before it.

HRESULT data_pipe_wrapper::OnTransportConnecting() {
    if (!opened_) return S_OK;
    state_ = connect_state::tl_connecting;
    tl_connected_ = false;
    phase_start_ = platform::tick64();
    return S_OK;
}

HRESULT data_pipe_wrapper::OnTransportConnected() {
    if (!opened_) return S_OK;
    vorhelm_assert(state_ == connect_state::tl_connecting);
    tl_connected_ = true;
    tl_time_ = elapsed_since(phase_start_);
    speed_.stop_sampling();
    // This comes last, when the state above is complete, because it may set off a dispatch.
    return platform::catch_bad_alloc([&] { nudge_global(); });
}

HRESULT data_pipe_wrapper::OnApplicationConnecting() {
    if (!opened_) return S_OK;
    state_ = connect_state::al_connecting;
    phase_start_ = platform::tick64();
    return S_OK;
}

HRESULT data_pipe_wrapper::OnConnected() {
    if (!opened_) return S_OK;
    set_connected();
    // This must be set before `connect_time` is asked for below, or the history would get the time
    // of an earlier connection, or 0.
    al_time_ = elapsed_since(phase_start_);
    retry_.clear_failures();
    speed_.on_connected();
    history_.on_connected(connect_time().value_or(0));
    return S_OK;
}

HRESULT data_pipe_wrapper::OnClosed() {
    // The state, `opened_` and the ranges stay as they are; only a failure or `close_to_idle`
    // makes the pipe idle.
    tl_connected_ = false;
    speed_.stop_sampling();
    return S_OK;
}

HRESULT data_pipe_wrapper::OnFailed(std::int32_t error) {
    if (!opened_) return S_OK;
    // Closing may drop the last outside reference, so this one keeps the object alive until the
    // end.
    const com_ptr<data_pipe_wrapper> self(this);
    last_error_ = error;
    // The cause depends on `state_`, so it must be found before the pipe goes idle.
    const pipe_idle_cause cause = count_failure();
    retry_.schedule_retry(resource_->get_retry_rules());
    if (std::cmp_greater_equal(retry_.failure_sum(), dispatch_config::instance().max_retry_times))
        resource_->lower_allowance();
    close_to_idle(cause);
    // Only a failed transport connect makes room here; one that succeeded has already nudged in
    // OnTransportConnected.
    return cause == pipe_idle_cause::tl_failed ? platform::catch_bad_alloc([&] { nudge_global(); }) : S_OK;
}

HRESULT data_pipe_wrapper::OnData(std::uint64_t, std::uint64_t length) {
    // Data is counted even if it arrives after the close, since the bytes were received all the
    // same.
    total_download_bytes += length;
    speed_.on_data(length);
    history_.on_data();
    silent_since_ = platform::tick64();
    return S_OK;
}

HRESULT data_pipe_wrapper::OnReadFinished() {
    if (removed_) return S_OK;
    // The notice may lead to the removal of this pipe, so a reference is held across it.
    const com_ptr<data_pipe_wrapper> self(this);
    return platform::catch_bad_alloc([&] { resource_->manager().notices().on_read_finished(*this); });
}

pipe_idle_cause data_pipe_wrapper::count_failure() {
    switch (state_) {
    case connect_state::tl_connecting:
        retry_.count(failure_kind::transport);
        history_.on_connect_failed();
        return pipe_idle_cause::tl_failed;
    case connect_state::al_connecting:
        retry_.count(failure_kind::application);
        history_.on_connect_failed();
        return pipe_idle_cause::al_failed;
    // A pipe that fails once connected has not failed to connect, so the history does not count
    // it.
    default: retry_.count(failure_kind::data); return pipe_idle_cause::data_failed;
    }
}

// A connect that has ended leaves room for another, which may be due in any task.
void data_pipe_wrapper::nudge_global() {
    if (!plugin_support::module_frame) return; // the global dispatcher has gone with the plug-in
    // Pipes on other transports do not ask for a dispatch when their connect ends.
    if (is_tcp()) global_dispatcher::instance().dispatch_now(false);
}

} // namespace wendle
