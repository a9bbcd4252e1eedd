#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

namespace plugin_support {

using md5_digest = std::array<std::uint8_t, 16>;

// Computes the MD5 digests of eight blocks that follow one another in memory, each of `block_size` bytes, a
// multiple of 64. A single MD5 cannot use the processor's vector unit, but eight side by side can, so this
// takes a fraction of the time.
std::array<md5_digest, 8> md5_of_eight_blocks(const void* data, std::size_t block_size);

} // namespace plugin_support
