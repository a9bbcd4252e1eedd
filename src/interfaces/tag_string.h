// Texts as they go into a method. Some methods take length and pointer apart; texts come back through an
// IStringSetter.
#pragma once

#include <cstdint>
#include <string_view>

// A text that the caller owns. It is not terminated. The pointer is never null, also when the text is empty;
// only an empty text in a list may come without one.
struct tagSTRING {
    std::uint32_t length = 0;
    const char* data = "";

    std::string_view view() const { return {data, length}; }
};

struct tagSTRING_ARRAY {
    std::uint32_t count = 0;
    tagSTRING* items = nullptr;
};
