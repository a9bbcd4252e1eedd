#pragma once

#include "platform/threads/clock.h"

#include <cstdint>
#include <utility>

namespace wendle {

// What a pipe has been through since it was made, for its task's statistics. Times are in milliseconds.
class pipe_history {
public:
    void on_connected(std::uint32_t connect_time) {
        ++connects;
        connect_time_sum += connect_time;
        waits_for_first_byte_ = true;
        last_event_ = platform::tick();
    }
    void on_connect_failed() { ++connect_failures; }
    void on_data() {
        const std::uint32_t now = platform::tick();
        const bool is_first = std::exchange(waits_for_first_byte_, false);
        (is_first ? first_byte_time_sum : receive_time_sum) += now - std::exchange(last_event_, now);
    }

    const std::uint32_t created = platform::tick();
    std::uint32_t connects = 0;
    std::uint32_t connect_failures = 0;
    std::uint32_t connect_time_sum = 0;
    std::uint32_t first_byte_time_sum = 0; // from each connect to its first data
    std::uint32_t receive_time_sum = 0;    // between later data

private:
    std::uint32_t last_event_ = created; // tick of the last connect or data
    bool waits_for_first_byte_ = false;
};

} // namespace wendle
