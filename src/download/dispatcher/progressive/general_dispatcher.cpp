/*
 * Carries out a dispatch pass. The missing bytes are fetched from the task and spread over the
 * jobs' queues, the pipes then claim entries by filling `planned`, and at the end each pipe is
 * told its plan. Each step builds on the one before: claims need filled queues, and the choice of
 * whole-file streams needs the claims of the other pipes. Pipe objects live on from pass to pass,
 * and jobs do so until the regions change.
 */
#include "download/dispatcher/progressive/general_dispatcher.h"

#include "download/dispatcher/progressive/whole_file_streams.h"
#include "download/dispatcher/wrappers/wrapper_manager.h"
#include "plugin_support/ranges/list_setters.h"

#include <functional>
#include <utility>

namespace wendle {

using plugin_support::range;
using plugin_support::range_list;
using plugin_support::range_queue;

// The wrapper manager and the strategy are kept as references, so both must outlive the
// dispatcher.
general_dispatcher::general_dispatcher(IErrorCorrect* error_correct,
                                       IUndownloadRangesGetter* undownload_ranges, wrapper_manager& wrappers,
                                       const progressive_strategy& strategy)
    : error_correct_(error_correct), undownload_ranges_(undownload_ranges), wrappers_(wrappers),
      strategy_(strategy) {}

std::uint64_t general_dispatcher::block_size() const {
    // A setting of 0 becomes 1, because set_play_position() divides by the result.
    return std::max(wrappers_.settings().get_dispatch_param(), 1u);
}

void general_dispatcher::set_play_position(std::uint64_t position) {
    // Rounds down to the start of a block: with blocks of 65536 bytes, position 100000 becomes
    // 65536.
    play_position_ = position / block_size() * block_size();
    dispatch_pass();
}

void general_dispatcher::dispatch_ranges(const range_queue&) {
    // This comes first because it reaches the task engine, which may change the ranges and the pipes.
    for (const auto& pipe : wrappers_.all_pipe_wrappers()) pipe->reopen_if_stalled();

    const progressive_pipes pipes = update_pipes();
    range_queue missing;
    std::uint64_t file_size = 0;
    plugin_support::CRangesSetter setter(&missing);
    undownload_ranges_->GetUndownloadRanges(&setter, &file_size);
    // A size of 0 stands for one that is not known yet. In that case no jobs are touched, and
    // pipes that have a plan keep it.
    wrappers_.has_asked_for_all = file_size == 0;
    if (file_size == 0) {
        // A pipe learns the size by asking for everything.
        for (progressive_pipe* pipe : pipes)
            if (!pipe->has_plan() && !pipe->wrapper().ranges().can_download.ranges().empty())
                pipe->planned = missing;
    } else {
        // Cut to the file before the queues are filled, so that no pipe is sent beyond its end.
        missing.intersect_range({0, file_size});
        update_jobs(file_size);
        plan(pipes, missing, correction_blocks(*error_correct_, file_size));
    }
    // Pipes whose plan was emptied are included, since they too have to be told.
    for (progressive_pipe* pipe : pipes) pipe->carry_out();
}

progressive_pipes general_dispatcher::update_pipes() {
    std::erase_if(pipes_, [](const auto& entry) { return entry.first->removed(); });
    progressive_pipes pipes;
    for (const auto& wrapper : wrappers_.all_pipe_wrappers()) {
        wrapper->update_speeds();
        // For a new wrapper this inserts a null pointer, which the next line replaces. A known one
        // keeps its object, and with it what that has measured so far.
        auto& pipe = pipes_[wrapper.get()];
        if (!pipe) pipe = progressive_pipe::make(*wrapper);
        // A pipe that planning leaves alone therefore goes on undisturbed, as carry_out() finds no
        // difference.
        pipe->planned = wrapper->ranges().assigned;
        pipes.push_back(pipe.get());
    }
    // Needs the speeds updated above. Being stable, it leaves pipes of equal speed, such as
    // several at 0, in the manager's order.
    std::ranges::stable_sort(pipes, std::greater(), &progressive_pipe::speed);
    return pipes;
}

void general_dispatcher::update_jobs(std::uint64_t file_size) {
    const range_list regions = get_regions(file_size);
    // Jobs are rebuilt only if the regions differ, because new ones would lose the start that was
    // set in them.
    if (!std::ranges::equal(regions, jobs_, {}, {}, &dispatch_job::region)) {
        jobs_.clear();
        for (const range& region : regions) jobs_.emplace_back(region, strategy_);
    }
    // A job that does not hold the byte at the play position keeps its start. In a file of 1000
    // bytes, position 1000 changes none.
    for (dispatch_job& job : jobs_)
        if (job.region().is_contain(range(play_position_, 1))) job.set_start(play_position_);
}

// Works in two stages: pipes first keep what they can of their present work, and then the rest is
// given out. If a job refuses to begin on that basis, all claims are dropped and the work is given
// out afresh.
void general_dispatcher::plan(const progressive_pipes& pipes, const range_queue& missing,
                              const correction_blocks& corrections) {
    progressive_pipes usable;
    std::ranges::copy_if(pipes, std::back_inserter(usable), &progressive_pipe::is_ready);
    fill_jobs(missing, corrections);
    for (progressive_pipe* pipe : usable) {
        // A silent pipe keeps its work, but others may do that too.
        if (pipe->is_silent() && missing.intersects(pipe->planned)) continue;
        // Emptied first, so that the pipe goes on only with what the jobs let it keep.
        pipe->planned.clear();
        for (dispatch_job& job : jobs_) job.keep(*pipe);
    }
    // Counting, unlike any_of, does not stop at the first refusal, so begin_allocation() runs for
    // each job.
    if (std::ranges::count(jobs_, false, &dispatch_job::begin_allocation) > 0) {
        fill_jobs(missing, corrections);
        for (progressive_pipe* pipe : usable) pipe->planned.clear();
        for (dispatch_job& job : jobs_) job.begin_allocation();
    }
    give_work(std::move(usable));
    plan_whole_file_streams(pipes, jobs_);
}

// Takes `missing` by value because it is used up: each job removes its region before the next one
// is filled. Bytes of the correction blocks are taken out first, so that they enter a queue only
// as blocks.
void general_dispatcher::fill_jobs(range_queue missing, const correction_blocks& corrections) {
    range_list blocks = corrections.get_missing();
    missing.remove_ranges(corrections.blocks());
    for (dispatch_job& job : jobs_) {
        job.fill(missing, blocks, corrections);
        // Where two regions overlap, the first has the bytes.
        missing.remove_range(job.region());
        // A block belongs to the job that holds its first byte, even if it reaches further. With a
        // region of bytes 0 to 999, a block at 900 of length 200 goes there and is not offered to
        // later jobs.
        std::erase_if(blocks, [&](const range& block) { return job.region().is_contain({block.pos(), 1}); });
    }
}

void general_dispatcher::give_work(progressive_pipes pipes) {
    // A pipe that stands at the first byte needs no new request for it.
    std::ranges::stable_partition(pipes, [this](const progressive_pipe* pipe) {
        return std::ranges::any_of(jobs_, [&](dispatch_job& job) {
            const auto first = job.queue().first();
            return first != job.queue().end() && first->first == pipe->wrapper().ranges().pipe_position;
        });
    });
    // any_of stops at the first job that has work for the pipe, which is what gives earlier jobs
    // precedence.
    for (progressive_pipe* pipe : pipes)
        std::ranges::any_of(jobs_, [&](dispatch_job& job) { return pipe->request(job); });
    // Comes after the requests, which show whether the first byte is still unclaimed, and before
    // helping, which would occupy the idle pipes.
    hurry_first_byte(pipes);
    for (progressive_pipe* pipe : pipes)
        std::ranges::any_of(jobs_, [&](dispatch_job& job) { return pipe->help(job); });
}

void general_dispatcher::hurry_first_byte(const progressive_pipes& pipes) {
    const auto job = std::ranges::find_if(jobs_, [](dispatch_job& each) { return !each.queue().is_empty(); });
    if (job == jobs_.end()) return;
    const range_entry& first = job->queue().first()->second;
    if (first.ptr) return;
    const auto chosen = std::ranges::find_if(pipes, [&](const progressive_pipe* pipe) {
        return !pipe->is_silent() && job->part_for(*pipe, first).length() != 0;
    });
    // Checked before any plan is cleared, so that no pipe gives up its work for nothing.
    if (chosen == pipes.end()) return;
    (*chosen)->planned.clear();
    (*chosen)->request(*job);
}

} // namespace wendle
