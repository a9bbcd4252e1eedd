// Operations on two sets of ranges. Each is a linear pass over the sorted lists.
#include "plugin_support/base/assertion.h"
#include "plugin_support/ranges/range_queue.h"

namespace plugin_support {
namespace {

bool are_sorted_and_apart(const range_list& list) {
    const auto touch = [](const range& a, const range& b) { return a.end() >= b.pos(); };
    return std::ranges::adjacent_find(list, touch) == list.end();
}

// Walks both lists once. `minus` gets the bytes of `list` that are not in `other`, `common` those in both.
void sweep(const range_list& list, const range_list& other, range_list* minus, range_list* common) {
    debug_assert(minus != &list && minus != &other && common != &list && common != &other);
    debug_assert(are_sorted_and_apart(list) && are_sorted_and_apart(other));
    auto y = other.begin();
    for (const range& x : list) {
        while (y != other.end() && y->end() <= x.pos()) ++y;
        range rest = x; // the part of x after the ranges of `other` seen so far
        bool covered = false;
        while (!covered && y != other.end() && y->pos() < x.end()) {
            if (minus && rest.pos() < y->pos()) minus->push_back(range::between(rest.pos(), y->pos()));
            if (common) common->push_back(range::intersection(x, *y));
            rest = range::between(y->end(), x.end());
            covered = y->end() >= x.end();
            if (!covered) ++y; // otherwise it may overlap the next x
        }
        if (minus && !covered) minus->push_back(rest);
    }
}

} // namespace

void range_queue::unite_to(const range_queue& other, range_queue& out) const {
    debug_assert(&out != this && &out != &other);
    const std::size_t before = out.ranges_.size();
    auto x = ranges_.begin();
    auto y = other.ranges_.begin();
    while (x != ranges_.end() || y != other.ranges_.end()) {
        const bool take_x = y == other.ranges_.end() || (x != ranges_.end() && x->pos() < y->pos());
        const range next = take_x ? *x++ : *y++;
        if (out.ranges_.size() == before || out.ranges_.back().end() < next.pos()) {
            out.ranges_.push_back(next);
        } else {
            range& last = out.ranges_.back();
            last = range::between(last.pos(), std::max(last.end(), next.end()));
        }
    }
}

void range_queue::unite(const range_queue& other) {
    range_queue result;
    unite_to(other, result);
    swap(result);
}

void range_queue::subtract_to(const range_queue& other, range_queue& out) const {
    sweep(ranges_, other.ranges_, &out.ranges_, nullptr);
}

void range_queue::subtract(const range_queue& other) {
    range_queue result;
    subtract_to(other, result);
    swap(result);
}

void range_queue::intersect_to(const range_queue& other, range_queue& out) const {
    intersect_to(other, out.ranges_);
}

void range_queue::intersect_to(const range_queue& other, range_list& out) const {
    out.clear();
    sweep(ranges_, other.ranges_, nullptr, &out);
}

void range_queue::intersect(const range_queue& other) {
    range_queue result;
    intersect_to(other, result);
    swap(result);
}

void range_queue::intersect_min_length_to(const range_queue& other, std::uint64_t min,
                                          range_queue& out) const {
    intersect_min_length_to(other, min, out.ranges_);
}

void range_queue::intersect_min_length_to(const range_queue& other, std::uint64_t min,
                                          range_list& out) const {
    range_list long_enough;
    std::ranges::copy_if(other.ranges_, std::back_inserter(long_enough),
                         [min](const range& r) { return r.length() >= min; });
    out.clear();
    sweep(ranges_, long_enough, nullptr, &out);
}

void range_queue::intersect_range_to(range r, range_queue& out) const {
    intersect_range_to(r, out.ranges_);
}

void range_queue::intersect_range_to(range r, range_list& out) const {
    debug_assert(&out != &ranges_);
    out.clear();
    range common;
    for (auto it = first_near(r); it != ranges_.end() && it->pos() < r.end(); ++it)
        if (range::intersect_into(*it, r, common)) out.push_back(common);
}

void range_queue::intersect_range(range r) {
    range_queue result;
    intersect_range_to(r, result);
    swap(result);
}

void range_queue::split_by(const range_queue& other, range_queue& minus, range_queue& common) const {
    minus.clear();
    common.clear();
    sweep(ranges_, other.ranges_, &minus.ranges_, &common.ranges_);
}

void range_queue::unite_and_diff(const range_queue& other, range_queue& all, range_queue& missing) const {
    all.clear();
    missing.clear();
    unite_to(other, all);
    other.subtract_to(*this, missing);
}

void range_queue::gaps_in(range r, range_queue& out) const {
    debug_assert(&out != this);
    out.clear();
    std::uint64_t covered = r.pos(); // all gaps before this position are found
    for (auto it = first_near(r); it != ranges_.end() && it->pos() < r.end(); ++it) {
        if (covered < it->pos()) out.ranges_.push_back(range::between(covered, it->pos()));
        covered = std::max(covered, it->end());
    }
    if (covered < r.end()) out.ranges_.push_back(range::between(covered, r.end()));
}

} // namespace plugin_support
