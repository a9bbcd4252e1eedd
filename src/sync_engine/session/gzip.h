#pragma once

#include <cstddef>
#include <string>

namespace halvesta {

// No honest body comes near it, and a small one may claim to be any size.
inline constexpr std::size_t longest_inflated = 256 << 20;

// Makes one gzip member. Returns 0, or 1 for a failure.
int deflateCompress(const void* data, std::size_t length, std::string& out);

// Takes a gzip member or a zlib stream; what follows it does not count. Returns 0, or zlib's number for a
// failure: -3 for data that is broken or ends early, -4 for too much of it.
int deflateUncompress(const void* data, std::size_t length, std::string& out);

} // namespace halvesta
