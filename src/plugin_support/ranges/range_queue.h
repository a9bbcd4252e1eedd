#pragma once

#include "plugin_support/ranges/range.h"

#include <string>

namespace plugin_support {

// A sorted set of byte ranges: none is empty, and none overlaps or touches another.
//
// Edits and set operations keep it so. What is stored as it was given (one single range, or a list through
// ranges()) must already be so.
class range_queue {
public:
    range_queue() = default;
    range_queue(range only) : ranges_{only} {}
    range_queue(range_list ranges); // in any order; an empty range stays if it meets no other
    void assign_range(range only) { ranges_.assign(1, only); }

    range_list& ranges() { return ranges_; }
    const range_list& ranges() const { return ranges_; }
    void clear() { ranges_.clear(); }
    void swap(range_queue& other) { ranges_.swap(other.ranges_); }
    bool operator==(const range_queue&) const = default;

    void add_range(range r);
    void remove_range(range r);
    void add_ranges(const range_list& ranges);
    void remove_ranges(const range_list& ranges);
    void shift_forward(std::uint64_t offset);
    void shift_back(std::uint64_t offset);

    std::uint64_t total_length() const;
    range span() const;     // from the first byte to the last
    range longest() const;  // the first of equals; the empty range at 0 when there is none
    range shortest() const; // the first of equals; the whole file when there is none

    bool intersects(range r) const;
    bool intersects(const range_queue& other) const;
    bool contains(range r) const; // in one piece
    bool contains(const range_queue& other) const;
    // Whether all of `other` is contained. `longest` is the longest of its ranges that are.
    bool contains_with_longest(const range_queue& other, range& longest) const;
    // Also true when the range that begins before `r` ends exactly at the limit.
    bool contains_or_reaches(range r, std::uint64_t limit) const;
    bool first_overlap(range r, range& out) const;

    // Set operations. Those with an output write there, and it is neither of the queues; the others change
    // the queue itself. unite_to and subtract_to append to their output, the others clear it first.
    void unite_to(const range_queue& other, range_queue& out) const;
    void unite(const range_queue& other);
    void subtract_to(const range_queue& other, range_queue& out) const;
    void subtract(const range_queue& other);
    void intersect_to(const range_queue& other, range_queue& out) const;
    void intersect_to(const range_queue& other, range_list& out) const;
    void intersect(const range_queue& other);
    // Ranges of `other` shorter than the minimum take no part.
    void intersect_min_length_to(const range_queue& other, std::uint64_t min, range_queue& out) const;
    void intersect_min_length_to(const range_queue& other, std::uint64_t min, range_list& out) const;
    void intersect_range_to(range r, range_queue& out) const;
    void intersect_range_to(range r, range_list& out) const;
    void intersect_range(range r);

    // `minus` is what the other queue lacks, `common` what both have.
    void split_by(const range_queue& other, range_queue& minus, range_queue& common) const;
    // `missing` is what the other queue has and this one lacks.
    void unite_and_diff(const range_queue& other, range_queue& all, range_queue& missing) const;
    void gaps_in(range r, range_queue& out) const; // the parts of `r` that the queue lacks

    // For logs.
    void to_string(std::string& out) const; // (1)[pos, length, end), each on a line of its own
    std::string to_short_string() const;    // [pos,length],[pos,length]
    std::string to_string_line() const;     // as the first, with a blank behind each

private:
    // The first range that can reach into `r`.
    range_list::const_iterator first_near(range r) const;

    range_list ranges_;
};

} // namespace plugin_support
