#pragma once

#include <cstdint>
#include <vector>

namespace plugin_support {

// Bytes per second over the time just past, which is kept in slots of equal length. The window ends with the
// slot of this moment and grows from one slot, after a start or a reset, up to all of them.
class speed_calculator {
public:
    speed_calculator(std::uint32_t slot_count, std::uint32_t slot_length_ms);

    void add_bytes(std::uint32_t count);
    std::uint64_t get_speed(); // the running slot counts as a whole one
    void reset();

private:
    std::uint64_t current_slot() const;
    std::uint64_t& bytes_in(std::uint64_t slot) { return bytes_[slot % bytes_.size()]; }
    void advance();

    std::vector<std::uint64_t> bytes_; // by slot number, which counts from the system's start
    std::uint64_t slot_length_;
    std::uint64_t begin_; // the window's first slot
    std::uint64_t end_;   // one past its last
};

} // namespace plugin_support
