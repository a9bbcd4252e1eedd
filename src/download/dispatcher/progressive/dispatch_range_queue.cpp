#include "download/dispatcher/progressive/dispatch_range_queue.h"

#include "plugin_support/base/assertion.h"

namespace wendle {

using plugin_support::range;
using plugin_support::range_list;
using plugin_support::range_queue;

dispatch_range_queue::dispatch_range_queue(range job, const range_queue& needed,
                                           const range_list& corrections)
    : job_(job) {
    range_queue inside;
    needed.intersect_range_to(job, inside);
    for (const range& r : inside.ranges()) entries_.emplace(r.pos(), range_entry{.r = r});
    for (const range& block : corrections)
        if (job.is_contain(range(block.pos(), 1)))
            entries_.emplace(block.pos(), range_entry{.r = block, .is_correction = true});
    debug_assert(!has_overlapping_or_empty_entries());
    set_allocate_begin(job.pos());
}

bool dispatch_range_queue::has_overlapping_or_empty_entries() const {
    std::uint64_t end = 0; // of the last entry
    for (const auto& [pos, entry] : entries_) {
        if (pos < end || entry.r.length() == 0) return true;
        end = entry.r.end();
    }
    return false;
}

std::uint64_t dispatch_range_queue::total_length() const {
    std::uint64_t total = 0;
    for (const auto& [pos, entry] : entries_) total += entry.r.length();
    return total;
}

std::uint64_t dispatch_range_queue::end_position() const {
    return is_empty() ? 0 : entries_.rbegin()->second.r.end();
}

dispatch_range_queue::iterator dispatch_range_queue::find(std::uint64_t pos) {
    const auto next = entries_.upper_bound(pos);
    if (next == entries_.begin()) return end();
    const auto entry = std::prev(next);
    return pos < entry->second.r.end() ? entry : end();
}

dispatch_range_queue::iterator dispatch_range_queue::first_from(std::uint64_t pos) {
    const auto holding = find(pos);
    if (holding != end()) return holding;
    const auto next = entries_.lower_bound(pos);
    return next == end() ? entries_.begin() : next;
}

dispatch_range_queue::iterator dispatch_range_queue::assign(iterator entry, range part,
                                                            progressive_pipe* pipe) {
    vorhelm_assert(entry->second.r.is_contain(part) && part.length() != 0);
    if (part.pos() != entry->first) entry = split(entry, part.pos());
    if (part.end() != entry->second.r.end()) split(entry, part.end());
    entry->second.ptr = pipe;
    return entry;
}

void dispatch_range_queue::set_allocate_begin(std::uint64_t pos) {
    if (is_empty()) return;
    auto entry = first_from(pos);
    const range_entry& held = entry->second;
    if (held.r.is_contain(range(pos, 1)) && pos != held.r.pos() && !held.ptr && !held.is_correction)
        entry = split(entry, pos);
    allocate_begin_ = entry->first;
}

std::uint64_t dispatch_range_queue::distance(std::uint64_t pos) const {
    return pos >= allocate_begin_ ? pos - allocate_begin_ : job_.end() - allocate_begin_ + pos - job_.pos();
}

// Returns the part from `pos` on.
dispatch_range_queue::iterator dispatch_range_queue::split(iterator entry, std::uint64_t pos) {
    range_entry& front = entry->second;
    range_entry back = front;
    back.r = range::between(pos, front.r.end());
    front.r = range::between(front.r.pos(), pos);
    return entries_.emplace_hint(std::next(entry), pos, back);
}

void sequential_range_iterator::next() {
    vorhelm_assert(!is_end());
    if (++current_ != queue_.end()) return;
    current_ = queue_.entries_.begin();
    has_wrapped_ = true;
}

} // namespace wendle
