/*
 * Plays a download over simulated links in steps of time, while plan_pass decides what each pipe
 * fetches. In a step, advance lets a pipe wait, open, send a request or receive a chunk. Measuring
 * and a pass follow once in a dispatch period, and events such as finished work start a pass at
 * once. run_pass describes pipes_ and file_ to the plan and writes the assignments back. A pipe's
 * work is what it should fetch and its body what the current answer still holds; advance compares
 * the two.
 */
#include "simulated_download.h"

#include <gtest/gtest.h>

namespace wendle {

using plugin_support::range;
using plugin_support::range_queue;

namespace {

constexpr std::uint64_t dispatch_period = 2000;
constexpr std::uint64_t retry_wait = 5000;
constexpr std::uint64_t max_silence = 5000;
constexpr std::uint64_t min_measured_time = 1000;

} // namespace

// step must be above 0, or time would stand still and run_until might never return.
simulated_download::simulated_download(simulated_file file, const std::vector<simulated_link>& links,
                                       std::uint32_t step)
    : step_(step), file_(std::move(file)) {
    for (const simulated_link& link : links) pipes_.push_back({.link = link, .waits_until = link.round_trip});
}

bool simulated_download::run_until(std::uint64_t deadline) {
    while (!file_.is_complete()) {
        if (now_ >= deadline) return false;
        now_ += step_;
        for (pipe& each : pipes_) advance(each);
        // Lets through the first step of each period, even if step_ does not divide it: with a
        // step of 300, 2100 leaves 100 and runs a pass, 2400 leaves 400 and does not.
        if (now_ % dispatch_period >= step_) continue;
        for (pipe& each : pipes_) measure(each);
        run_pass();
    }
    return true;
}

std::uint64_t simulated_download::longest_idle_end() const {
    // There must be at least one pipe, since std::ranges::min needs a value to return.
    return now_ - std::ranges::min(pipes_, {}, &pipe::last_data).last_data;
}

void simulated_download::advance(pipe& each) {
    if (file_.is_dropped(each.link.source) || now_ >= each.link.dies_at) {
        // The reset takes the work away, so later steps find none and do not run a pass again.
        // last_data is kept for longest_idle_end.
        const bool had_work = each.work.length() != 0;
        each = {.link = each.link, .waits_until = ~std::uint64_t{0}, .last_data = each.last_data};
        return had_work ? run_pass() : void();
    }
    if (now_ < each.waits_until) return;
    if (!each.open) {
        each.open = true;
        return run_pass();
    }
    if (each.work.length() == 0) return;
    // New work that begins where the body stands is read on without a request; a jump or a used-up
    // body costs one.
    if (each.body.length() == 0 || each.body.pos() != each.work.pos()) return request(each);

    const simulated_link& link = each.link;
    const bool stalls = link.stalls_after != 0 && each.connection_bytes >= link.stalls_after;
    if (stalls || bytes_per_step(link) == 0) {
        // A server without ranges is not reopened, because it would start again from byte 0.
        if (each.link.has_ranges && now_ - each.silent_since > max_silence) reopen(each, 0);
        return;
    }
    receive(each);
    if (link.breaks_after != 0 && each.connection_bytes >= link.breaks_after)
        reopen(each, retry_wait);
    else if (each.work.length() == 0)
        run_pass();
}

// Runs no pass itself: the work given up here is free for the next one. The measured speed stays.
void simulated_download::reopen(pipe& each, std::uint64_t wait) {
    each.open = false;
    each.waits_until = now_ + wait + each.link.round_trip;
    each.work = each.body = range(0, 0);
    each.connection_bytes = 0;
    each.sampling = false;
}

void simulated_download::receive(pipe& each) {
    const range chunk(each.work.pos(),
                      std::min({bytes_per_step(each.link), each.work.length(), each.body.length()}));
    each.work = range::between(chunk.end(), each.work.end());
    each.body = range::between(chunk.end(), each.body.end());
    each.connection_bytes += chunk.length();
    each.last_data = each.silent_since = now_;
    if (each.connection_bytes == chunk.length()) each.first_data = now_;
    each.sampler.add(chunk.length(), now_, !std::exchange(each.sampling, true));
    const range_queue changed = file_.receive(chunk, each.link.source, each.link.lies_every);
    if (!changed.ranges().empty()) run_pass(changed);
}

void simulated_download::request(pipe& each) {
    const bool reconnects = each.body.length() != 0;
    each.waits_until = now_ + each.link.round_trip * (reconnects ? 2 : 1);
    // Such a server sends the whole file whatever the work was, so the work is widened to match.
    // From then on, passes see the pipe as not ready.
    if (!each.link.has_ranges) {
        each.answered_without_ranges = true;
        each.work = range(0, file_.size());
    }
    each.body = each.work;
    ++requests_;
}

void simulated_download::measure(pipe& each) {
    if (each.work.length() == 0 || !each.open || each.connection_bytes == 0) {
        each.sampling = false;
        return;
    }
    if (!std::exchange(each.sampling, true)) each.sampler.add(0, now_, true);
    each.sampler.advance(now_);
    if (now_ - each.first_data >= min_measured_time) each.speed = each.sampler.speed();
}

void simulated_download::run_pass(const range_queue& reassign) {
    pass_inputs task{.file_size = file_.size(),
                     .undownloaded = file_.missing(),
                     .error_list = file_.wrong_blocks(),
                     .reassign_ranges = reassign,
                     .block_size = file_.block_size()};
    // The index fits because the loop below adds the pipes in the order of pipes_. given.pipe
    // relies on this too.
    task.may_correct = [&](const range& block, std::size_t pipe) {
        return file_.may_correct(block, pipes_[pipe].link.source);
    };
    task.deliveries = [&](const range& block) { return file_.deliveries(block); };
    for (const pipe& each : pipes_) {
        pipe_snapshot& seen = task.pipes.emplace_back();
        if (each.open) seen.own_ranges = range(0, file_.size());
        seen.current_ranges.add_range(each.work);
        seen.ready = !each.answered_without_ranges;
        if (each.body.length() != 0 && now_ >= each.waits_until) seen.position = each.body.pos();
        seen.speed = each.speed;
        if (each.last_data != 0) seen.connect_time = 2 * each.link.round_trip;
        seen.source = std::to_string(each.link.source);
    }
    for (const assignment& given : plan_pass(std::move(task), {})) {
        ASSERT_TRUE(pipes_[given.pipe].open);
        ASSERT_LE(given.ranges.ranges().size(), 1u);
        ASSERT_LE(given.ranges.span().end(), file_.size());
        pipe& assigned = pipes_[given.pipe];
        // Time without work is not silence, so the count starts when an idle pipe gets some.
        if (assigned.work.length() == 0) assigned.silent_since = now_;
        assigned.work = given.ranges.span();
    }
}

} // namespace wendle
