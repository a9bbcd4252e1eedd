// Ids of interfaces, classes and libraries.
#pragma once

#include <array>
#include <compare>
#include <cstdint>
#include <stdexcept>
#include <string_view>

struct guid {
    std::uint32_t data1 = 0;
    std::uint16_t data2 = 0;
    std::uint16_t data3 = 0;
    std::array<std::uint8_t, 8> data4{};

    auto operator<=>(const guid&) const = default;
};
static_assert(sizeof(guid) == 16);

// Parses "{D2D3CA33-E582-49E9-83D8-A7CBAC3BB187}", in either case. Returns false for any other form.
constexpr bool parse_guid(std::string_view text, guid& out) {
    if (text.size() != 38 || text.front() != '{' || text.back() != '}') return false;
    std::array<std::uint8_t, 16> bytes{};
    std::size_t digits = 0;
    for (std::size_t i = 1; i < 37; ++i) {
        const char c = text[i];
        if (i == 9 || i == 14 || i == 19 || i == 24) {
            if (c != '-') return false;
            continue;
        }
        const int value = c >= '0' && c <= '9'   ? c - '0'
                          : c >= 'A' && c <= 'F' ? c - 'A' + 10
                          : c >= 'a' && c <= 'f' ? c - 'a' + 10
                                                 : -1;
        if (value < 0) return false;
        bytes[digits / 2] = static_cast<std::uint8_t>(bytes[digits / 2] << 4 | value);
        ++digits;
    }
    out.data1 = std::uint32_t{bytes[0]} << 24 | std::uint32_t{bytes[1]} << 16 | std::uint32_t{bytes[2]} << 8 |
                bytes[3];
    out.data2 = static_cast<std::uint16_t>(bytes[4] << 8 | bytes[5]);
    out.data3 = static_cast<std::uint16_t>(bytes[6] << 8 | bytes[7]);
    for (std::size_t i = 0; i < 8; ++i) out.data4[i] = bytes[8 + i];
    return true;
}

// Parses a "{...}"_guid literal; a malformed one does not compile.
consteval guid operator""_guid(const char* text, std::size_t length) {
    guid parsed;
    if (!parse_guid({text, length}, parsed)) throw std::invalid_argument("not a guid");
    return parsed;
}
