#pragma once

#include <algorithm>
#include <cstdint>

namespace plugin_support {

// Returns the size of the blocks in which a download is verified. Peers and hubs compute the same value.
constexpr std::uint64_t block_size_for_file_size(std::uint64_t file_size) {
    constexpr std::uint64_t KiB = 1024, MiB = 1024 * KiB;
    if (file_size <= 128 * MiB) return std::min(file_size, 256 * KiB);
    if (file_size <= 256 * MiB) return 512 * KiB;
    if (file_size <= 512 * MiB) return MiB;
    return 2 * MiB;
}

} // namespace plugin_support
