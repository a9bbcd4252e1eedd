#pragma once

#include "download/dispatcher/dispatch_set_info_getter.h"

#include <array>
#include <optional>

namespace wendle {

// What a retry is charged for.
enum class failure_kind {
    transport,   // the connection did not come about
    application, // it brought no data
    data,        // it broke later
    other,       // a dispatcher gave it up
};

// How one resource's pipes are retried.
struct retry_rules {
    std::optional<origin_retry> origin; // for the task's origin, in place of the configured limit and wait
    std::int32_t interval_hint = -1;    // ms that the resource asks to wait at least, or -1
    bool is_same_nat_peer = false;      // it always waits the same time
    bool has_longest_wait = true;       // the configured one
};

// A pipe's failures since it last delivered data, and when it may be opened again.
class retry_state {
public:
    retry_state(); // due at once

    void count(failure_kind kind) { ++failures_[static_cast<std::size_t>(kind)]; }
    void clear_failures() { failures_ = {}; }
    std::uint32_t failure_sum() const;
    // Returns true if the failures have reached the limit.
    bool exhausted(const retry_rules& rules) const;

    // Sets the time of the next try, by the failures so far.
    void schedule_retry(const retry_rules& rules);
    bool due() const;

private:
    std::array<std::uint32_t, 4> failures_{}; // by kind
    std::uint64_t next_retry_tick_;
};

} // namespace wendle
