// Byte ranges of a file.
#pragma once

#include <algorithm>
#include <compare>
#include <cstdint>
#include <type_traits>
#include <vector>

namespace plugin_support {

class range;
using range_list = std::vector<range>;

// The bytes from pos() up to, but excluding, end(). A length of all ones (`open`) extends to the end of the
// file, whatever its size. Operations compare end(), so any range whose end() is `open` means the same.
class range {
public:
    static constexpr std::uint64_t open = ~std::uint64_t{0};

    constexpr range() = default; // the whole file
    constexpr range(std::uint64_t pos, std::uint64_t length) : pos_(pos), length_(length) {}

    static constexpr range between(std::uint64_t pos, std::uint64_t end) { return {pos, end - pos}; }

    constexpr std::uint64_t pos() const { return pos_; }
    constexpr std::uint64_t length() const { return length_; }
    constexpr std::uint64_t end() const { return length_ == open ? open : pos_ + length_; }
    constexpr void set_pos(std::uint64_t pos) { pos_ = pos; }
    constexpr void set_length(std::uint64_t length) { length_ = length; }

    constexpr bool is_full_range() const { return pos_ == 0 && length_ == open; }
    constexpr bool is_contain(const range& other) const { return other.pos_ >= pos_ && other.end() <= end(); }

    // Orders by position, then by length.
    constexpr auto operator<=>(const range&) const = default;

    // Stores the intersection in `out`. Returns false, leaving `out` unchanged, if the ranges are disjoint or
    // only touch.
    static constexpr bool intersect_into(const range& a, const range& b, range& out) {
        if (b.end() <= a.pos_ || a.end() <= b.pos_) return false;
        out = between(std::max(a.pos_, b.pos_), std::min(a.end(), b.end()));
        return true;
    }
    // Returns the intersection, or the empty range at 0 if there is none.
    static constexpr range intersection(const range& a, const range& b) {
        range common(0, 0);
        intersect_into(a, b, common);
        return common;
    }
    // Writes the parts of `a` outside `b` to `out`.
    static void subtract(range a, range b, range_list& out);

private:
    std::uint64_t pos_ = 0;
    std::uint64_t length_ = open;
};
// Arrays of ranges are passed between libraries.
static_assert(sizeof(range) == 16 && std::is_standard_layout_v<range> && std::is_trivially_copyable_v<range>);

// Writes the parts of the ranges of `in` outside `r` to `out`, which must be a different list.
void range_list_subtract(const range_list& in, range r, range_list& out);

} // namespace plugin_support
