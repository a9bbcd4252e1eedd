/*
 * Keeps the latest bytes in a ring of buckets, from which a speed can be read at any moment. `add`
 * puts bytes into the newest bucket or opens another, and `advance` lets time pass without data.
 * Both go through `append`, which overwrites the oldest bucket once the ring is full.
 */
#include "download/dispatcher/speed/pipe_speed_sampler.h"

#include <numeric>

namespace wendle {
namespace {

constexpr std::uint64_t bucket_length = 100; // ms

} // namespace

pipe_speed_sampler::pipe_speed_sampler(std::int32_t window_seconds)
    : buckets_(std::max(window_seconds, 1) * (1000 / bucket_length)) {}

void pipe_speed_sampler::add(std::uint64_t bytes, std::uint64_t tick, bool start) {
    const std::uint64_t elapsed = tick - newest_start_;
    if (count_ == 0 || (start && elapsed > bucket_length)) {
        append(tick, bytes);
    } else if (!start && elapsed >= bucket_length) {
        // With 250 ms elapsed, two empty buckets go in before the one for these bytes.
        append_empty(elapsed / bucket_length);
        append(tick, bytes);
    } else {
        buckets_[newest_] += bytes;
    }
}

void pipe_speed_sampler::advance(std::uint64_t now) {
    const std::uint64_t passed = (now - newest_start_) / bucket_length;
    if (count_ == 0 || passed == 0) return;
    append_empty(passed);
    newest_start_ += (passed - 1) * bucket_length;
}

std::int32_t pipe_speed_sampler::speed() const {
    // Unused buckets add 0, so 50000 bytes in 5 buckets give 50000 * 1000 / 500 = 100000.
    return speed_of(std::reduce(buckets_.begin(), buckets_.end()), count_ * bucket_length);
}

void pipe_speed_sampler::append(std::uint64_t start, std::uint64_t bytes) {
    newest_ = (newest_ + 1) % buckets_.size();
    buckets_[newest_] = bytes;
    newest_start_ = start;
    count_ = std::min(count_ + 1, buckets_.size());
}

void pipe_speed_sampler::append_empty(std::uint64_t count) {
    for (count = std::min(count, buckets_.size()); count > 0; --count) append(newest_start_, 0);
}

} // namespace wendle
