// The only forms in which text crosses an interface.
#pragma once

#include <cstdint>
#include <string_view>

// A text that the caller owns: not terminated, and never a null pointer, also when it is empty.
struct tagSTRING {
    std::uint32_t length = 0;
    const char* data = "";

    std::string_view view() const { return {data, length}; }
};

struct tagSTRING_ARRAY {
    std::uint32_t count = 0;
    tagSTRING* items = nullptr;
};
