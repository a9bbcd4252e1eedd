#pragma once

#include <cstddef>
#include <string>

namespace halvesta {

// The limit on inflated data. No legitimate body comes near it, but a small one can inflate to any size.
inline constexpr std::size_t max_inflated_size = 256 << 20;

// Compresses into one gzip member. Returns 0, or 1 on failure.
int deflateCompress(const void* data, std::size_t length, std::string& out);

// Decompresses a gzip member or a zlib stream, ignoring what follows it. Returns 0 or a zlib error: -3 for
// corrupt or truncated data, -4 for output that is too large.
int deflateUncompress(const void* data, std::size_t length, std::string& out);

} // namespace halvesta
