#include "download/dispatcher/wrappers/retry_state.h"

#include "download/dispatcher/dispatch_config.h"
#include "interfaces/dispatcher/resource.h"
#include "platform/threads/clock.h"

#include <algorithm>
#include <numeric>

namespace wendle {
namespace {

constexpr std::uint32_t failures_per_wait_step = 4;

} // namespace

retry_state::retry_state() : next_retry_tick_(platform::tick64()) {}

std::uint32_t retry_state::failure_sum() const {
    return std::reduce(failures_.begin(), failures_.end());
}

bool retry_state::exhausted(const retry_rules& rules) const {
    if (rules.origin && rules.origin->count == 0) return false;
    const std::int32_t limit =
        rules.origin ? rules.origin->count : dispatch_config::instance().max_retry_times;
    return failure_sum() >= static_cast<std::uint32_t>(limit);
}

void retry_state::schedule_retry(const retry_rules& rules) {
    const dispatch_config& config = dispatch_config::instance();
    const std::int64_t steps = failure_sum() / failures_per_wait_step + 1;
    std::int64_t wait = steps * config.retry_delay_base_factor;
    if (rules.is_same_nat_peer) wait = config.same_nat_peer_retry_time;
    if (rules.origin) wait = rules.origin->wait_seconds * std::int64_t{1000};
    if (rules.interval_hint != IResource::no_hint) {
        const std::int32_t at_least = std::max(rules.interval_hint, config.min_exp_retry_internal);
        wait = std::max<std::int64_t>(wait, std::min(at_least, config.max_exp_retry_internal));
    }
    if (rules.has_longest_wait) wait = std::min<std::int64_t>(wait, config.max_retry_internal);
    next_retry_tick_ = platform::tick64() + std::max<std::int64_t>(wait, 0);
}

bool retry_state::due() const {
    return platform::tick64() >= next_retry_tick_;
}

} // namespace wendle
