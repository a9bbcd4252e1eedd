// String arguments of interface methods. Some methods take length and pointer separately; string results are
// returned through an IStringSetter.
#pragma once

#include <cstdint>
#include <string_view>

// A string that the caller owns, not NUL-terminated. The pointer is never null, even for an empty string,
// except in an item of a tagSTRING_ARRAY.
struct tagSTRING {
    std::uint32_t length = 0;
    const char* data = "";

    std::string_view view() const { return {data, length}; }
};

struct tagSTRING_ARRAY {
    std::uint32_t count = 0;
    tagSTRING* items = nullptr;
};
