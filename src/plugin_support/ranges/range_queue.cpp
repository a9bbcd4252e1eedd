#include "plugin_support/ranges/range_queue.h"

#include "plugin_support/base/assertion.h"

#include <numeric>

namespace plugin_support {
namespace {

// Returns the first range that does not sort before `r`. Of the earlier ones, only the last can overlap `r`.
template <class List>
auto lower_bound(List& ranges, range r) {
    return std::lower_bound(ranges.begin(), ranges.end(), r);
}

} // namespace

range_queue::range_queue(range_list ranges) : ranges_(std::move(ranges)) {
    if (ranges_.empty()) return;
    std::sort(ranges_.begin(), ranges_.end());
    auto last = ranges_.begin();
    for (auto next = last + 1; next != ranges_.end(); ++next) {
        if (last->end() < next->pos())
            *++last = *next;
        else if (last->end() < next->end())
            *last = range::between(last->pos(), next->end());
    }
    ranges_.erase(last + 1, ranges_.end());
}

void range_queue::add_range(range r) {
    debug_assert(r.pos() <= r.end());
    if (r.length() == 0) return;
    auto first = lower_bound(ranges_, r);
    auto last = first;
    if (first != ranges_.begin() && std::prev(first)->end() >= r.pos()) --first;
    while (last != ranges_.end() && last->pos() <= r.end()) ++last;

    if (first == last) {
        ranges_.insert(first, range::between(r.pos(), r.end()));
        return;
    }
    *first = range::between(std::min(first->pos(), r.pos()), std::max(std::prev(last)->end(), r.end()));
    ranges_.erase(first + 1, last);
}

void range_queue::remove_range(range r) {
    debug_assert(r.pos() <= r.end());
    if (r.length() == 0) return;
    auto first = lower_bound(ranges_, r);
    if (first != ranges_.begin() && std::prev(first)->end() > r.pos()) {
        range& before = *std::prev(first);
        const range behind = range::between(r.end(), before.end());
        const bool split = r.end() < before.end();
        before = range::between(before.pos(), r.pos());
        if (before.length() == 0) --first;
        if (split) {
            ranges_.insert(first, behind);
            return;
        }
    }
    auto last = first;
    while (last != ranges_.end() && last->end() <= r.end()) ++last;
    if (last != ranges_.end() && last->pos() < r.end()) *last = range::between(r.end(), last->end());
    ranges_.erase(first, last);
}

void range_queue::add_ranges(const range_list& ranges) {
    for (const range& r : ranges) add_range(r);
}

void range_queue::remove_ranges(const range_list& ranges) {
    for (const range& r : ranges) remove_range(r);
}

void range_queue::shift_forward(std::uint64_t offset) {
    if (offset == 0) return;
    for (range& r : ranges_) {
        if (r.end() == range::open) r.set_length(range::open); // an open-ended range stays open-ended
        r.set_pos(r.pos() + offset);
    }
}

void range_queue::shift_back(std::uint64_t offset) {
    shift_forward(0 - offset);
}

std::uint64_t range_queue::total_length() const {
    return std::accumulate(ranges_.begin(), ranges_.end(), std::uint64_t{0},
                           [](std::uint64_t sum, const range& r) { return sum + r.length(); });
}

range range_queue::span() const {
    return ranges_.empty() ? range(0, 0) : range::between(ranges_.front().pos(), ranges_.back().end());
}

range range_queue::longest() const {
    return ranges_.empty() ? range(0, 0) : *std::ranges::max_element(ranges_, {}, &range::length);
}

range range_queue::shortest() const {
    return ranges_.empty() ? range() : *std::ranges::min_element(ranges_, {}, &range::length);
}

bool range_queue::intersects(range r) const {
    const auto at = lower_bound(ranges_, r);
    return (at != ranges_.begin() && std::prev(at)->end() > r.pos()) ||
           (at != ranges_.end() && at->pos() < r.end());
}

bool range_queue::intersects(const range_queue& other) const {
    return std::ranges::any_of(other.ranges_, [this](range r) { return intersects(r); });
}

bool range_queue::contains(range r) const {
    const auto at = lower_bound(ranges_, r);
    return (at != ranges_.begin() && std::prev(at)->end() >= r.end()) ||
           (at != ranges_.end() && at->is_contain(r));
}

bool range_queue::contains(const range_queue& other) const {
    return std::ranges::all_of(other.ranges_, [this](range r) { return contains(r); });
}

bool range_queue::contains_with_longest(const range_queue& other, range& longest) const {
    longest = range(0, 0);
    bool all = true;
    for (const range& r : other.ranges_) {
        if (!contains(r))
            all = false;
        else if (longest.length() < r.length())
            longest = r;
    }
    return all;
}

bool range_queue::contains_or_reaches(range r, std::uint64_t limit) const {
    const auto at = lower_bound(ranges_, r);
    return (at != ranges_.begin() && std::prev(at)->end() == limit) || contains(r);
}

bool range_queue::first_overlap(range r, range& out) const {
    for (auto it = first_near(r); it != ranges_.end() && it->pos() < r.end(); ++it)
        if (range::intersect_into(*it, r, out)) return true;
    return false;
}

range_list::const_iterator range_queue::first_near(range r) const {
    const auto at = lower_bound(ranges_, r);
    return at == ranges_.begin() ? at : std::prev(at);
}

namespace {

std::string numbered(std::size_t number, const range& r) {
    return "(" + std::to_string(number) + ")[" + std::to_string(r.pos()) + ", " + std::to_string(r.length()) +
           ", " + std::to_string(r.end()) + ")";
}

// Appends at most 63 characters, the limit in logs for a range and its separator.
void append_piece(std::string& out, const std::string& piece) {
    out.append(piece, 0, 63);
}

} // namespace

void range_queue::to_string(std::string& out) const {
    out.clear();
    for (std::size_t i = 0; i < ranges_.size(); ++i)
        append_piece(out, numbered(i + 1, ranges_[i]) + (i + 1 < ranges_.size() ? "\r\n" : ""));
}

std::string range_queue::to_short_string() const {
    std::string out;
    for (const range& r : ranges_)
        append_piece(out, "[" + std::to_string(r.pos()) + "," + std::to_string(r.length()) + "]" +
                              (&r != &ranges_.back() ? "," : ""));
    return out;
}

std::string range_queue::to_string_line() const {
    std::string out;
    for (std::size_t i = 0; i < ranges_.size(); ++i) append_piece(out, numbered(i + 1, ranges_[i]) + " ");
    return out;
}

} // namespace plugin_support
