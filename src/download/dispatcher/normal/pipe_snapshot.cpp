#include "download/dispatcher/normal/pipe_snapshot.h"

namespace wendle {

std::uint64_t transfer_time(std::uint64_t length, std::uint32_t speed) {
    constexpr std::uint64_t max_length = std::uint64_t{1} << 53; // a server may announce any size
    return speed == 0 ? unknown_time : std::min(length, max_length) * 1000 / speed;
}

std::uint64_t pipe_snapshot::estimated_time(plugin_support::range bytes) const {
    const std::uint64_t transfer = transfer_time(bytes.length(), speed.value_or(0));
    if (transfer == unknown_time || position == bytes.pos()) return transfer;
    return connect_time ? transfer + *connect_time : unknown_time;
}

} // namespace wendle
