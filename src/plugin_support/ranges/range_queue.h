#pragma once

#include "plugin_support/ranges/range.h"

#include <string>

namespace plugin_support {

// A sorted set of byte ranges: none is empty, and none overlaps or touches another.
//
// Edits and set operations preserve this invariant. Input that is stored unchecked (a single range, or a list
// written through ranges()) must already satisfy it.
class range_queue {
public:
    range_queue() = default;
    range_queue(range only) : ranges_{only} {}
    range_queue(range_list ranges); // in any order; an empty range is kept if it touches no other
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
    range longest() const;  // the first on a tie; the empty range at 0 if the set is empty
    range shortest() const; // the first on a tie; the whole file if the set is empty

    bool intersects(range r) const;
    bool intersects(const range_queue& other) const;
    bool contains(range r) const; // true if a single range covers r
    bool contains(const range_queue& other) const;
    // Returns true if all of `other` is contained. Sets `longest` to the longest of its contained ranges.
    bool contains_with_longest(const range_queue& other, range& longest) const;
    // Returns true if `r` is contained, or if the last range that sorts before `r` ends exactly at `limit`.
    bool contains_or_reaches(range r, std::uint64_t limit) const;
    bool first_overlap(range r, range& out) const;

    // Set operations. The _to variants write to `out`, which must be neither operand; the others work in
    // place. unite_to and subtract_to append to `out`, the other _to variants clear it first.
    void unite_to(const range_queue& other, range_queue& out) const;
    void unite(const range_queue& other);
    void subtract_to(const range_queue& other, range_queue& out) const;
    void subtract(const range_queue& other);
    void intersect_to(const range_queue& other, range_queue& out) const;
    void intersect_to(const range_queue& other, range_list& out) const;
    void intersect(const range_queue& other);
    // Intersects, ignoring the ranges of `other` that are shorter than `min`.
    void intersect_min_length_to(const range_queue& other, std::uint64_t min, range_queue& out) const;
    void intersect_min_length_to(const range_queue& other, std::uint64_t min, range_list& out) const;
    void intersect_range_to(range r, range_queue& out) const;
    void intersect_range_to(range r, range_list& out) const;
    void intersect_range(range r);

    // Splits this set into `minus`, the bytes not in `other`, and `common`, the bytes in both.
    void split_by(const range_queue& other, range_queue& minus, range_queue& common) const;
    // Writes the union to `all`, and the bytes of `other` that are not in this set to `missing`.
    void unite_and_diff(const range_queue& other, range_queue& all, range_queue& missing) const;
    void gaps_in(range r, range_queue& out) const; // the parts of `r` that are not in the set

    // Each formats the set for logs.
    void to_string(std::string& out) const; // (1)[pos, length, end), each on a line of its own
    std::string to_short_string() const;    // [pos,length],[pos,length]
    std::string to_string_line() const;     // like to_string, with a blank after each range

private:
    // Returns the first range that may overlap `r`.
    range_list::const_iterator first_near(range r) const;

    range_list ranges_;
};

} // namespace plugin_support
