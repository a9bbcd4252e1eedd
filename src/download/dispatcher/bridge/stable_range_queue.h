#pragma once

#include "plugin_support/ranges/range_queue.h"

namespace wendle {

// A set of ranges that is only replaced as a whole, and so knows its total length.
class stable_range_queue {
public:
    stable_range_queue() = default;
    explicit stable_range_queue(plugin_support::range_queue ranges)
        : ranges_(std::move(ranges)), total_length_(ranges_.total_length()) {}

    const plugin_support::range_list& ranges() const { return ranges_.ranges(); }
    std::uint64_t total_length() const { return total_length_; }

private:
    plugin_support::range_queue ranges_;
    std::uint64_t total_length_ = 0;
};

} // namespace wendle
