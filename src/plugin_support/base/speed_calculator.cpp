#include "plugin_support/base/speed_calculator.h"

#include "platform/threads/clock.h"

#include <algorithm>

namespace plugin_support {

speed_calculator::speed_calculator(std::uint32_t slot_count, std::uint32_t slot_length_ms)
    : bytes_(slot_count), slot_length_(slot_length_ms), begin_(current_slot()), end_(begin_ + 1) {}

void speed_calculator::add_bytes(std::uint32_t count) {
    advance();
    bytes_in(end_ - 1) += count;
}

std::uint64_t speed_calculator::get_speed() {
    advance();
    std::uint64_t sum = 0;
    for (std::uint64_t slot = begin_; slot < end_; ++slot) sum += bytes_in(slot);
    return sum * 1000 / (slot_length_ * (end_ - begin_));
}

void speed_calculator::reset() {
    std::fill(bytes_.begin(), bytes_.end(), 0);
    begin_ = current_slot();
    end_ = begin_ + 1;
}

std::uint64_t speed_calculator::current_slot() const {
    return platform::tick64() / slot_length_;
}

void speed_calculator::advance() {
    const std::uint64_t end = current_slot() + 1;
    if (end <= end_) return;
    const std::uint64_t last_cleared = std::min(end, end_ + bytes_.size());
    for (std::uint64_t slot = end_; slot < last_cleared; ++slot) bytes_in(slot) = 0;
    end_ = end;
    if (begin_ + bytes_.size() < end_) begin_ = end_ - bytes_.size();
}

} // namespace plugin_support
