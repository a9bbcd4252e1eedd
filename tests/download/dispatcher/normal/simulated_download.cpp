#include "simulated_download.h"

#include <gtest/gtest.h>

namespace wendle {

using plugin_support::range;
using plugin_support::range_queue;

namespace {

constexpr std::uint64_t dispatch_period = 2000;
constexpr std::uint64_t retry_wait = 5000;
constexpr std::uint64_t speed_window = 5000; // a pipe's speed is unknown until it has received for this long

} // namespace

simulated_download::simulated_download(std::uint64_t file_size, const std::vector<simulated_link>& links,
                                       std::uint32_t step)
    : step_(step) {
    change_size(file_size);
    for (const simulated_link& link : links) pipes_.push_back({.link = link, .waits_until = link.round_trip});
}

void simulated_download::change_size(std::uint64_t file_size) {
    file_size_ = file_size;
    missing_ = range(0, file_size);
}

bool simulated_download::run_until(std::uint64_t deadline) {
    while (!missing_.ranges().empty()) {
        if (now_ >= deadline) return false;
        now_ += step_;
        for (pipe& each : pipes_) advance(each);
        if (now_ % dispatch_period < step_) run_pass();
    }
    return true;
}

std::uint64_t simulated_download::longest_idle_end() const {
    return now_ - std::ranges::min(pipes_, {}, &pipe::last_data).last_data;
}

void simulated_download::advance(pipe& each) {
    if (now_ < each.waits_until) return;
    if (!each.open) {
        each.open = true;
        return run_pass();
    }
    if (each.work.length() == 0) return;
    if (each.body.length() == 0 || each.body.pos() != each.work.pos()) return request(each);

    receive(each);
    if (each.link.breaks_after != 0 && each.connection_bytes >= each.link.breaks_after)
        each = {.link = each.link, .waits_until = now_ + retry_wait, .last_data = now_};
    else if (each.work.length() == 0)
        run_pass();
}

void simulated_download::receive(pipe& each) {
    const std::uint64_t possible = std::uint64_t{each.link.speed} * step_ / 1000;
    const range chunk(each.work.pos(), std::min({possible, each.work.length(), each.body.length()}));
    range_queue fresh;
    missing_.intersect_range_to(chunk, fresh);
    received_twice_ += chunk.length() - fresh.total_length();
    missing_.remove_range(chunk);

    each.work = range::between(chunk.end(), each.work.end());
    each.body = range::between(chunk.end(), each.body.end());
    each.connection_bytes += chunk.length();
    each.receiving_time += step_;
    each.last_data = now_;
}

void simulated_download::request(pipe& each) {
    const bool reconnects = each.body.length() != 0;
    each.waits_until = now_ + each.link.round_trip * (reconnects ? 2 : 1);
    each.body = each.work;
    ++requests_;
}

void simulated_download::run_pass() {
    pass_inputs task{.file_size = file_size_, .undownloaded = missing_};
    for (const pipe& each : pipes_) {
        pipe_snapshot& seen = task.pipes.emplace_back();
        if (each.open) seen.own_ranges = range(0, file_size_);
        seen.current_ranges.add_range(each.work);
        if (each.body.length() != 0 && now_ >= each.waits_until) seen.position = each.body.pos();
        if (each.receiving_time >= speed_window) seen.speed = each.link.speed;
        if (each.receiving_time != 0) seen.connect_time = 2 * each.link.round_trip;
    }
    for (const assignment& given : plan_pass(std::move(task), {})) {
        ASSERT_TRUE(pipes_[given.pipe].open);
        ASSERT_LE(given.ranges.ranges().size(), 1u);
        ASSERT_LE(given.ranges.span().end(), file_size_);
        pipes_[given.pipe].work = given.ranges.span();
    }
}

} // namespace wendle
