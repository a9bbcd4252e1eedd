#pragma once

#include "download/dispatcher/progressive/correction_blocks.h"
#include "download/dispatcher/progressive/dispatch_range_queue.h"
#include "download/dispatcher/progressive/progressive_strategy.h"

namespace wendle {

// A region of a task's file that is fetched in play order. Only the region and the play position outlive a
// pass: the queue is filled anew for each, from what the task needs and what the pipes say they are fetching.
class dispatch_job {
public:
    dispatch_job(plugin_support::range region, const progressive_strategy& strategy);

    plugin_support::range region() const { return region_; }
    const progressive_strategy& strategy() const { return *strategy_; }
    // Returns how many bytes from the first needed one on are urgent.
    std::uint64_t window() const { return window_; }

    // Says which byte is played. It counts from the next begin_allocation on.
    void set_start(std::uint64_t position) { next_start_ = position; }

    // Begins a pass. `needed` is what the task lacks apart from the blocks under correction, and `blocks`
    // those of them that are to be fetched.
    void fill(const plugin_support::range_queue& needed, const plugin_support::range_list& blocks,
              const correction_blocks& corrections);
    // Lets a pipe go on with what it is fetching, as far as that is needed and no other pipe has it.
    void keep(progressive_pipe& pipe);
    // Goes to the play position, once all pipes have been asked what they keep. Returns false if they should
    // rather leave it all, because playing has moved to where no pipe will be soon.
    bool begin_allocation();

    // Returns how far `pos` lies behind the play position, in play order.
    std::uint64_t distance_from_start(std::uint64_t pos) const;

    dispatch_range_queue& queue() { return queue_; }
    // Returns what the pipe can deliver of an entry, or an empty range.
    plugin_support::range part_for(const progressive_pipe& pipe, const range_entry& entry) const;

private:
    plugin_support::range region_;
    const progressive_strategy* strategy_;
    std::uint64_t window_;
    std::optional<std::uint64_t> start_; // the play position; none before the first pass
    std::uint64_t next_start_;

    dispatch_range_queue queue_;
    const correction_blocks* corrections_ = nullptr; // of the pass
};

} // namespace wendle
