#pragma once

#include "download/dispatcher/density/density_calculator.h"
#include "download/dispatcher/normal/dispatch_plan.h"

namespace wendle {

// The missing ranges that the fewest sources of a task have. Peers fetch these early, before their last
// source may leave. Counting the sources is costly, so it is done once in a period.
class rare_ranges {
public:
    using count_function = std::vector<owner_count> (*)(const pass_inputs& task, const source_sets& sources);

    rare_ranges(); // reads the settings
    // Returns the ranges, some of which may have been fetched since they were found; none without peers.
    const plugin_support::range_queue& find(const pass_inputs& task, count_function count_owners);

private:
    std::uint32_t period_; // ms
    std::uint32_t max_count_;
    std::uint32_t divisor_;
    plugin_support::range_queue found_;
    std::uint64_t tick_ = 0;
    std::uint64_t file_size_ = 0;
};

// Each counts the sources of the missing ranges, the rarest first: by pieces of any length, or by blocks.
std::vector<owner_count> count_owners_of_pieces(const pass_inputs& task, const source_sets& sources);
std::vector<owner_count> count_owners_of_blocks(const pass_inputs& task, const source_sets& sources);

} // namespace wendle
