#pragma once

#include <cstdint>
#include <vector>

namespace plugin_support {

// Measures bytes per second over a sliding window of equal time slots. The window ends with the current slot;
// after construction or a reset it grows from one slot to all of them.
class speed_calculator {
public:
    speed_calculator(std::uint32_t slot_count, std::uint32_t slot_length_ms);

    void add_bytes(std::uint32_t count);
    std::uint64_t get_speed(); // the current slot counts as a full one
    void reset();

private:
    std::uint64_t current_slot() const;
    std::uint64_t& bytes_in(std::uint64_t slot) { return bytes_[slot % bytes_.size()]; }
    void advance();

    std::vector<std::uint64_t> bytes_; // a ring indexed by slot number, counted from system start
    std::uint64_t slot_length_;
    std::uint64_t begin_; // the window's first slot
    std::uint64_t end_;   // one past its last
};

} // namespace plugin_support
