/*
 * Converts numbers to text and back, in decimal and hexadecimal, with most attention to the limits
 * of each type. The readers return true only when the whole text is one number in range, but they
 * write a value in either case: what was read before the bad character, or the nearest limit when
 * the number is too large or too small. The byte decoder follows the same pattern and keeps what
 * it has decoded so far.
 */
#include "sync_engine/base/numbers.h"

#include <gmock/gmock.h>

namespace halvesta {
namespace {

TEST(numbers, are_written_in_decimal) {
    EXPECT_EQ(int_to_string(INT32_MIN), "-2147483648");
    EXPECT_EQ(uint64_to_string(UINT64_MAX), "18446744073709551615");
    EXPECT_EQ(int_to_wstring(-7), u"-7");
}

template <class Number>
struct reading {
    std::string text;
    bool good;
    Number value;
};

TEST(numbers, are_read_as_far_as_they_go) {
    // A space in front is skipped and one at the end ignored, so both texts give 42, yet both
    // count as bad. "4x2" stops at 4, and 2147483648 is held at the largest value.
    const reading<std::int32_t> cases[] = {
        {"", false, 0},
        {"-", false, 0},
        {"+7", true, 7},
        {"+-7", false, 0},
        {"-+7", false, 0},
        {" 42", false, 42},
        {"42 ", false, 42},
        {"4x2", false, 4},
        {"007", true, 7},
        {"2147483647", true, INT32_MAX},
        {"2147483648", false, INT32_MAX},
        {"-2147483648", true, INT32_MIN},
        {"-2147483649", false, INT32_MIN},
        {"99999999999999999999999", false, INT32_MAX},
    };
    for (const auto& c : cases) {
        // No row expects 1, so a reader that leaves its output untouched fails. Narrow and wide
        // text must give the same results.
        std::int32_t value = 1, wide_value = 1;
        EXPECT_EQ(string_to_int(c.text, value), c.good) << c.text;
        EXPECT_EQ(value, c.value) << c.text;
        EXPECT_EQ(wstring_to_int(platform::to_utf16(c.text), wide_value), c.good) << c.text;
        EXPECT_EQ(wide_value, c.value) << c.text;
    }
}

TEST(numbers, of_64_bits_stop_at_their_own_limits) {
    const reading<std::int64_t> cases[] = {
        {"9223372036854775807", true, INT64_MAX},
        {"9223372036854775808", false, INT64_MAX},
        {"-9223372036854775808", true, INT64_MIN},
        {"-9223372036854775809", false, INT64_MIN},
    };
    for (const auto& c : cases) {
        std::int64_t value = 1;
        EXPECT_EQ(string_to_int64(c.text, value), c.good) << c.text;
        EXPECT_EQ(value, c.value) << c.text;
    }
}

TEST(numbers, are_read_from_hexadecimal_digits) {
    // Eight digits fill all 32 bits, so FFFFFFFF is a good -1. A ninth digit overflows and is held
    // at the same bits, therefore also -1 but bad. With a minus sign the limit is INT32_MIN, and
    // "0x" alone reads as 0.
    const reading<std::int32_t> cases[] = {
        {"0x", true, 0},          {"ff", true, 255},        {"FFFFFFFF", true, -1},
        {"100000000", false, -1}, {"fffffffff", false, -1}, {"-0x10", true, -16},
        {"0xg", false, 0},        {"", false, 0},           {"-80000001", false, INT32_MIN},
    };
    for (const auto& c : cases) {
        std::int32_t value = 1;
        EXPECT_EQ(hex_string_to_int(c.text, value), c.good) << c.text;
        EXPECT_EQ(value, c.value) << c.text;
    }
}

TEST(hex, round_trips) {
    EXPECT_EQ(hex_encode(std::string_view("\x00\xAB\xFF", 3)), "00abff");
    // An odd number of digits is refused before anything is added, whereas "ab0g" has already
    // added 0xAB when the bad digit turns up.
    const struct {
        std::string_view digits;
        bool good;
        std::vector<std::uint8_t> bytes;
    } cases[] = {
        {"0aFF", true, {1, 0x0A, 0xFF}}, {"abc", false, {1}}, {"", false, {1}}, {"ab0g", false, {1, 0xAB}}};
    for (const auto& c : cases) {
        std::vector<std::uint8_t> bytes = {1}; // existing content is kept
        EXPECT_EQ(hex_decode(c.digits, bytes), c.good) << c.digits;
        EXPECT_EQ(bytes, c.bytes) << c.digits;
    }
}

} // namespace
} // namespace halvesta
