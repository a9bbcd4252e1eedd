/*
 * Carries out one dispatch pass: it collects the state of the task and its pipes, lets plan_pass
 * decide, and hands the result to the pipes. The task's ranges arrive through setters that write
 * straight into the pass inputs, and each pipe is reduced to a snapshot. Snapshots and wrappers
 * share one index, by which the plan's answers find their way back to the pipes. Stalled pipes are
 * reopened before anything is read, and the rare ranges are sought only once the snapshots are in
 * place, since they are counted from them.
 */
#include "download/dispatcher/normal/normal_dispatcher_imp2.h"

#include "download/dispatcher/normal/read_setting.h"
#include "download/dispatcher/wrappers/wrapper_manager.h"
#include "plugin_support/ranges/list_setters.h"

namespace wendle {

using plugin_support::CRangesSetter;
using plugin_support::range;
using plugin_support::range_queue;

namespace {

// The key min_divide_len sets both divide lengths, but each falls back to its own default. The
// lower bound of 1 for min_expect_len_max_factor keeps update_expected_length from arriving at
// zero units.
pass_rules read_rules(bool dispatch_enabled) {
    const pass_rules defaults;
    const auto read = [](std::string_view key, std::uint32_t fallback, std::int32_t min) {
        return read_setting(key, static_cast<std::int32_t>(fallback), min);
    };
    return {
        .dispatch_enabled = dispatch_enabled,
        .min_divide_len = read("min_divide_len", defaults.min_divide_len, 1),
        .min_divide_len_between_sources = read("min_divide_len", defaults.min_divide_len_between_sources, 1),
        .additional_connect_time = read("additional_connect_time", defaults.additional_connect_time, 0),
        .max_dispatch_server_pipe_count =
            read("max_dispatch_server_pipe_count", defaults.max_dispatch_server_pipe_count, 1),
        .max_dispatch_p2p_pipe_count =
            read("max_dispatch_p2p_pipe_count", defaults.max_dispatch_p2p_pipe_count, 1),
        .multiplicator_for_expect_len =
            read("multiplicator_for_expect_len", defaults.multiplicator_for_expect_len, 1),
        .min_expect_len_factor = read("min_expect_len_factor", defaults.min_expect_len_factor, 0),
        .min_expect_len_max_factor = read("min_expect_len_max_factor", defaults.min_expect_len_max_factor, 1),
    };
}

// Returns the pipe's speed as soon as it means something: the window over which it is measured takes longer
// than many downloads.
std::optional<std::uint32_t> speed_of(const data_pipe_wrapper& pipe) {
    // A connected pipe without a current speed is judged by its recent speed once it has been
    // connected for a full second.
    constexpr std::uint64_t min_duration = 1000; // ms
    const pipe_speed_meter& meter = pipe.speed();
    std::int32_t speed = meter.current_speed();
    if (speed == unknown_speed && pipe.state() == connect_state::connected &&
        meter.connected_duration() >= min_duration)
        speed = meter.recent_speed();
    // An empty result is not the same as a speed of 0: time_left replaces the former by a typical
    // speed, but takes a measured 0 as it is.
    if (speed == unknown_speed) return std::nullopt;
    return static_cast<std::uint32_t>(speed);
}

// Returns how many bytes a peer should be given at a time. The peer is told too.
std::uint32_t update_expected_length(IDataPipe& pipe, std::optional<std::uint32_t> speed,
                                     const pass_rules& rules) {
    // Both start at 0, so a unit that is not reported becomes 1 and the division below stays
    // defined.
    std::uint32_t unit = 0, present = 0;
    pipe.GetUnitLength(&unit);
    unit = std::max(unit, 1u);
    // One unit is added to the whole units that the speed allows. At 100,000 bytes per second, a
    // factor of 2 and units of 16,384 bytes, that is 200,000 / 16,384 + 1 = 13 units, or 212,992
    // bytes, unless the maximum factor is lower. Without a speed the peer gets a single unit.
    const std::uint64_t units =
        speed ? std::min<std::uint64_t>(std::uint64_t{*speed} * rules.min_expect_len_factor / unit + 1,
                                        rules.min_expect_len_max_factor)
              : 1;
    const auto length = static_cast<std::uint32_t>(std::min<std::uint64_t>(unit * units, UINT32_MAX));
    // The length is set only if it differs from the present one, or if that cannot be read.
    if (failed(pipe.GetExpectedLength(&present)) || present != length) pipe.SetExpectedLength(length);
    return length;
}

} // namespace

// The rules are read once, here, so later changes of the settings don't reach this dispatcher. The
// wrapper manager is held by reference and must outlive it.
normal_dispatcher_imp2::normal_dispatcher_imp2(IErrorCorrect* error_correct,
                                               IPriorityRangesGetter* priority_ranges,
                                               IUndownloadRangesGetter* undownload_ranges,
                                               wrapper_manager& wrappers, bool dispatch_enabled)
    : error_correct_(error_correct), priority_ranges_(priority_ranges), undownload_ranges_(undownload_ranges),
      wrappers_(wrappers), rules_(read_rules(dispatch_enabled)) {}

void normal_dispatcher_imp2::dispatch_ranges(const range_queue& reassign_ranges) {
    // This comes first because it reaches the task engine, which may change the ranges and the pipes.
    for (const auto& pipe : wrappers_.all_pipe_wrappers()) pipe->reopen_if_stalled();

    pass_inputs task = gather_task_ranges();
    // The caller's ranges go in first, because the step below may add the whole file to them. The
    // flag lives in the wrapper manager, so it lasts from one pass to the next, and the exchange
    // makes that addition happen once.
    task.reassign_ranges = reassign_ranges;
    // Now that the file has an end, it can be divided between the pipes that have asked for all of it.
    if (is_open_ended(task))
        wrappers_.has_asked_for_all = true;
    else if (std::exchange(wrappers_.has_asked_for_all, false))
        task.reassign_ranges.unite(range(0, task.file_size));
    // The list is fetched anew, as reopening may have changed it. Its order must stay as it is
    // until the end of the pass: both the callback and the assignments use indexes into it.
    const pipe_wrappers pipes = wrappers_.all_pipe_wrappers();
    for (const auto& pipe : pipes) task.pipes.push_back(snapshot_of(*pipe));
    task.rare = rare_ranges_.find(task, count_owners());
    // The callback refers to locals of this method, so it may be called only while the pass runs.
    // If the call leaves `allowed` untouched, the answer is no.
    task.may_correct = [&](const range& block, std::size_t pipe) {
        std::int32_t allowed = 0;
        error_correct_->CheckCorrectPipe(block.pos(), block.length(), &pipes[pipe]->pipe(), &allowed);
        return allowed != 0;
    };
    for (const assignment& given : plan_pass(std::move(task), rules_))
        pipes[given.pipe]->assign_ranges(given.ranges);
}

pass_inputs normal_dispatcher_imp2::gather_task_ranges() const {
    pass_inputs task;
    range_queue errors; // the setter keeps the blocks as they are, without merging them
    CRangesSetter undownloaded_setter(&task.undownloaded);
    CRangesSetter error_setter(&errors);
    CRangesSetter priority_setter(&task.priority);
    undownload_ranges_->GetUndownloadRanges(&undownloaded_setter, &task.file_size);
    error_correct_->GetCorrectingRanges(&error_setter);
    priority_ranges_->GetPriorityRanges(&priority_setter);
    task.error_list = std::move(errors.ranges());
    // Positions are divided by the block size, so it must not be 0; a size of 1 leaves every
    // position aligned.
    task.block_size = std::max(wrappers_.settings().get_dispatch_param(), 1u);
    // Deliveries are looked up when the plan asks for a block, not collected here for all of them.
    task.deliveries = [this](const range& block) { return get_deliveries(*error_correct_, block); };
    return task;
}

pipe_snapshot normal_dispatcher_imp2::snapshot_of(const data_pipe_wrapper& pipe) const {
    const pipe_ranges& reported = pipe.ranges();
    pipe_snapshot snapshot{
        .current_ranges = reported.assigned,
        .own_ranges = reported.can_download,
        .ready = reported.ready,
        .held = reported.held,
        .speed = speed_of(pipe),
        .connect_time = pipe.connect_time(),
        .source = pipe.resource().text(),
        .is_peer = reported.partial_source && !pipe.resource().is_server(),
    };
    // Without a position, estimated_time adds the time for a new connection.
    if (pipe.state() == connect_state::connected && reported.pipe_position != IDataPipe::no_position)
        snapshot.position = reported.pipe_position;
    // This needs the speed that was set above. Other pipes keep the default length.
    if (snapshot.is_peer)
        snapshot.expected_length = update_expected_length(pipe.pipe(), snapshot.speed, rules_);
    return snapshot;
}

} // namespace wendle
