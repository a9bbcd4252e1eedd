/*
 * Answers what planning asks about a pipe, namely whether it is usable, silent or fast, and passes
 * the finished plan on to its wrapper. The answers about time rest on the recent speed.
 */
#include "download/dispatcher/progressive/progressive_pipe.h"

#include "download/dispatcher/progressive/peer_data_pipe.h"
#include "download/dispatcher/progressive/server_data_pipe.h"
#include "download/dispatcher/wrappers/resource_wrapper.h"
#include "platform/threads/clock.h"

namespace wendle {
namespace {

constexpr std::uint64_t max_silence = 5000; // ms

} // namespace

std::unique_ptr<progressive_pipe> progressive_pipe::make(data_pipe_wrapper& wrapper) {
    if (wrapper.resource().is_server()) return std::make_unique<server_data_pipe>(wrapper);
    return std::make_unique<peer_data_pipe>(wrapper);
}

bool progressive_pipe::is_ready() const {
    const pipe_ranges& reported = wrapper_->ranges();
    return reported.ready && !reported.held && !reported.can_download.ranges().empty();
}

bool progressive_pipe::is_silent() const {
    // Counts from the later of the two ticks, so a pipe that was just sent to another position
    // gets the full time again.
    const std::uint64_t since = std::max(wrapper_->silent_since(), sent_elsewhere_);
    return !wrapper_->has_no_ranges() && platform::tick64() - since > max_silence;
}

std::uint64_t progressive_pipe::speed() const {
    // A negative speed would turn into a huge one when cast to unsigned.
    return static_cast<std::uint64_t>(std::max(wrapper_->speed().recent_speed(), 0));
}

std::uint64_t progressive_pipe::time_for(std::uint64_t length) const {
    return transfer_time(length, static_cast<std::uint32_t>(speed()));
}

std::uint64_t progressive_pipe::time_left(plugin_support::range bytes) const {
    plugin_support::range_queue rest;
    planned.intersect_range_to(bytes, rest);
    return time_for(rest.total_length());
}

void progressive_pipe::carry_out() {
    const plugin_support::range_queue& present = wrapper_->ranges().assigned;
    // An unchanged plan is not assigned again, so the pipe's present work is left alone.
    if (planned == present) return;
    // Has to be compared before assigning, which may change `present`. A plan that only grows at
    // its end does not restart the silence.
    if (planned.span().pos() != present.span().pos()) sent_elsewhere_ = platform::tick64();
    wrapper_->assign_ranges(planned);
}

} // namespace wendle
