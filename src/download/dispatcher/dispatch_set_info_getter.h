#pragma once

#include <cstdint>

namespace wendle {

// How often, and after how long, a pipe to the task's origin is opened again.
struct origin_retry {
    std::int32_t count; // failures in a row that end the tries; 0 for no limit
    std::int32_t wait_seconds;
};

// What the task engine has set on its bridge.
class dispatch_set_info_getter {
public:
    virtual std::uint32_t get_dispatch_param() const = 0; // the block size to align to; 1 for none
    virtual origin_retry get_origin_retry() const = 0;
    virtual std::int32_t get_origin_thread_count() const = 0; // the most pipes to the origin
    virtual std::uint8_t get_link_rank() const = 0;           // 255 if not set
    virtual bool get_option_flag() const = 0;
    virtual std::int32_t get_option_value() const = 0;
    virtual std::int32_t get_speed_limit() const = 0; // bytes per second; -1 for none

protected:
    ~dispatch_set_info_getter() = default;
};

} // namespace wendle
