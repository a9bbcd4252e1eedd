/*
 * Keeps the result of a costly count of sources and renews it when the period has passed. The
 * counting function is passed in by the dispatcher, and select_rarest picks the rare ranges from
 * its counts.
 */
#include "download/dispatcher/normal/rare_ranges.h"

#include "download/dispatcher/normal/read_setting.h"
#include "platform/threads/clock.h"

namespace wendle {

rare_ranges::rare_ranges()
    : period_(read_setting("cacl_density_period", 30'000, 0)),
      max_count_(read_setting("max_low_density_count", 10, 0)),
      divisor_(read_setting("low_density_divisor", 3, 1)) {}

const plugin_support::range_queue& rare_ranges::find(const pass_inputs& task, count_function count_owners) {
    const std::uint64_t now = platform::tick64();
    const bool has_peers = std::ranges::any_of(task.pipes, &pipe_snapshot::is_peer);
    // Ranges found for another file size are dropped at once. If the period has not passed by
    // then, the result stays empty until the next count.
    if (!has_peers || task.file_size != file_size_) found_.clear();
    if (!has_peers || now - tick_ <= period_) return found_;

    tick_ = now;
    file_size_ = task.file_size;
    // Pipes without ranges of their own are left out, so that they don't count as sources that
    // lack everything.
    source_sets sources;
    for (const pipe_snapshot& pipe : task.pipes)
        if (!pipe.own_ranges.ranges().empty()) sources.push_back(&pipe.own_ranges);
    found_ =
        select_rarest(count_owners(task, sources), task.undownloaded.total_length(), max_count_, divisor_);
    return found_;
}

std::vector<owner_count> count_owners_of_pieces(const pass_inputs& task, const source_sets& sources) {
    return owner_counts(task.undownloaded, sources, task.file_size);
}

std::vector<owner_count> count_owners_of_blocks(const pass_inputs& task, const source_sets& sources) {
    if (task.block_size == 1) return count_owners_of_pieces(task, sources); // the task has no blocks yet
    // The density tells how many sources lack a block. Of 5 sources, a lack of 3 means 2 owners; a
    // block that all 5 lack is left out, as no source could deliver it.
    std::vector<owner_count> counts;
    for (const block_density& each :
         calc_block_density(sources, task.undownloaded, task.file_size, task.block_size))
        if (each.lack_count < sources.size())
            counts.push_back({each.block, static_cast<std::uint32_t>(sources.size()) - each.lack_count});
    // Blocks with equally many owners keep their order.
    std::ranges::stable_sort(counts, {}, &owner_count::owners);
    return counts;
}

} // namespace wendle
