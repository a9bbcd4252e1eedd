#include "download/dispatcher/progressive/dispatch_job.h"

#include "download/dispatcher/progressive/progressive_pipe.h"

namespace wendle {

using plugin_support::range;
using plugin_support::range_list;
using plugin_support::range_queue;

namespace {

std::uint64_t base_window(std::uint64_t length, const progressive_strategy& strategy) {
    constexpr std::uint64_t unit = 512 * 1024;
    const std::uint64_t share = (length / 20 + unit - 1) / unit * unit;
    return std::clamp(share, strategy.min_base_window, strategy.max_base_window);
}

} // namespace

dispatch_job::dispatch_job(range region, const progressive_strategy& strategy)
    : region_(region), strategy_(&strategy), window_(base_window(region.length(), strategy)),
      next_start_(region.pos()) {}

void dispatch_job::fill(const range_queue& needed, const range_list& blocks,
                        const correction_blocks& corrections) {
    queue_ = dispatch_range_queue(region_, needed, blocks);
    corrections_ = &corrections;
}

void dispatch_job::keep(progressive_pipe& pipe) {
    for (const range& bytes : pipe.wrapper().ranges().assigned.ranges()) {
        const auto found = queue_.find(bytes.pos());
        if (found == queue_.end() || part_for(pipe, found->second).length() == 0) continue;
        range_entry& entry = found->second;
        const range part = range::intersection(bytes, entry.r);
        if (entry.ptr && entry.helper) continue;
        if (entry.ptr)
            entry.helper = &pipe;
        else
            queue_.assign(found, entry.is_correction ? entry.r : part, &pipe);
        pipe.planned.add_range(part);
    }
}

bool dispatch_job::begin_allocation() {
    constexpr std::uint64_t short_way = 128 * 1024; // that a pipe may have to go to the first needed byte

    const bool is_new = !start_;
    const auto before = queue_.first_from(start_.value_or(region_.pos()));
    const auto first = queue_.first_from(next_start_);
    start_ = next_start_;
    queue_.set_allocate_begin(next_start_);
    if (is_new) return false;
    return first == before || (first->second.ptr && next_start_ < first->first + short_way);
}

std::uint64_t dispatch_job::distance_from_start(std::uint64_t pos) const {
    return pos >= next_start_ ? pos - next_start_ : region_.end() - next_start_ + pos - region_.pos();
}

range dispatch_job::part_for(const progressive_pipe& pipe, const range_entry& entry) const {
    if (entry.is_correction) return corrections_->rest_for(pipe.wrapper(), entry.r);
    range part(0, 0);
    pipe.wrapper().ranges().can_download.first_overlap(entry.r, part);
    return part;
}

} // namespace wendle
