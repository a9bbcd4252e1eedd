#pragma once

#include "download/dispatcher/speed/speed.h"

#include <vector>

namespace wendle {

// The bytes that a pipe has received of late, in a ring of buckets that each count as 100 ms. A pause is
// filled with one bucket more than it lasted, so the speed errs low; it serves to compare pipes.
class pipe_speed_sampler {
public:
    explicit pipe_speed_sampler(std::int32_t window_seconds);

    // With `start`, the time since the last bucket is not counted as a pause.
    void add(std::uint64_t bytes, std::uint64_t tick, bool start);
    // Counts the time since the last bucket as a pause.
    void advance(std::uint64_t now);

    bool full() const { return count_ == buckets_.size(); }
    // Returns unknown_speed while there is no bucket.
    std::int32_t speed() const;

private:
    void append(std::uint64_t start, std::uint64_t bytes);
    void append_empty(std::uint64_t count);

    std::vector<std::uint64_t> buckets_; // bytes; those not in use yet hold 0
    std::size_t count_ = 0;              // in use
    std::size_t newest_ = 0;
    std::uint64_t newest_start_ = 0; // tick
};

} // namespace wendle
