#include "plugin_support/text/hex.h"

#include <gtest/gtest.h>

namespace plugin_support {
namespace {

const std::string hash = "\x01\xFE abcdefghijklmnopq"; // 20 bytes

TEST(hex, writes_bytes) {
    std::string text = "old";
    hex_string("\x00\x0A\xFF", 3, text);
    EXPECT_EQ(text, "000AFF");
    hex_dump("0123456789A", 11, text);
    EXPECT_EQ(text, "\n30-31-32-33-34-35-36-37-38-39-\n41-");
    EXPECT_EQ(bytes20_to_hex_upper(hash.data()), "01FE206162636465666768696A6B6C6D6E6F7071");
    EXPECT_EQ(bytes20_to_hex_lower(hash.data()), "01fe206162636465666768696a6b6c6d6e6f7071");
    EXPECT_EQ(hash_string_to_hex(hash), bytes20_to_hex_upper(hash.data()));
    EXPECT_EQ(hash_string_to_hex(hash.substr(1)), "");
    EXPECT_EQ(uint32_to_hex_be(0x0102ABCD), "0102ABCD");
    EXPECT_EQ(uint24_to_hex_be(0x0102ABCD), "02ABCD");
}

TEST(hex, writes_into_a_buffer_that_is_large_enough) {
    const struct {
        std::size_t count, room;
        bool terminate;
        const char* written; // null if it is rejected
    } cases[] = {
        {2, 4, false, "4142...."}, {2, 4, true, nullptr}, {2, 5, true, "4142\0..."},
        {2, 3, false, nullptr},    {0, 8, true, nullptr}, {std::size_t{1} << 63, 8, false, nullptr},
    };
    for (const auto& c : cases) {
        std::string buffer = "........";
        const std::string expected = c.written ? std::string(c.written, 8) : buffer;
        EXPECT_EQ(bytes_to_hex_buffer("AB", c.count, buffer.data(), c.room, c.terminate),
                  c.written != nullptr);
        EXPECT_EQ(buffer, expected);
    }
    EXPECT_FALSE(bytes_to_hex_buffer("AB", 2, nullptr, 8, false));
    EXPECT_FALSE(bytes_to_hex_buffer(nullptr, 2, std::string(8, '.').data(), 8, false));
}

TEST(hex, reads_digits) {
    std::uint8_t bytes[20];
    hex40_to_bytes20("01fe206162636465666768696A6B6C6D6E6F7071", bytes);
    EXPECT_EQ(std::string(bytes, bytes + 20), hash);

    std::string text = "old";
    hex_to_string("4100zZ426", text); // "zZ" counts as 0, the odd digit is dropped
    EXPECT_EQ(text, "AB");
    hex_to_string("4", text);
    EXPECT_EQ(text, "");
    hex_chars_to_string("41424344", 2, text);
    EXPECT_EQ(text, "AB");
}

TEST(hex, reads_digits_checked) {
    const struct {
        const char* digits;
        std::size_t room;
        bool good;
        const char* written;
    } cases[] = {
        {"41fF5", 2, true, "A\xFF.."},
        {"4142", 1, false, "...."},
        {"4142G344", 4, false, "AB.."},
        {"", 0, true, "...."},
    };
    for (const auto& c : cases) {
        std::string buffer = "....";
        EXPECT_EQ(hex_to_bytes(buffer.data(), c.room, c.digits), c.good) << c.digits;
        EXPECT_EQ(buffer, c.written);
    }
}

} // namespace
} // namespace plugin_support
