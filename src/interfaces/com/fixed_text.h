#pragma once

#include <cstddef>
#include <cstdint>

// An inline string of at most N bytes, for fixed-size records.
template <std::size_t N>
struct fixed_text {
    std::uint32_t length;
    char data[N];
};
