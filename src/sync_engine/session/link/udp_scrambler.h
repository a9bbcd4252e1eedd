// A light disguise for datagrams, not cryptography: the whole key travels in the header.
//
//     0  the type, 1 to 3, in the top three bits; the rest is random
//     4  random; bit 0 says whether the header has 9 or 10 bytes
//     …  random bytes, then two check bytes, then the scrambled payload
#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

namespace halvesta {

inline constexpr std::size_t max_scrambler_header = 10;

// Returns the datagram for this payload. Any type but 1, 2 and 3 leaves the payload as it is.
std::string udp_scramble(std::int32_t type, std::string_view payload);

// Returns the payload, or nullopt if the datagram does not begin with a valid header.
std::optional<std::string> udp_unscramble(std::string_view datagram);

} // namespace halvesta
