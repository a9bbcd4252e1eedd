#include "plugin_support/text/decimal.h"

#include <gtest/gtest.h>
#include <limits>

namespace plugin_support {
namespace {

// Returns the number as text, or the error message.
template <class Number>
std::string outcome(Number parse(const std::string&), const std::string& text) {
    try {
        return std::to_string(parse(text));
    } catch (const std::exception& failure) {
        return failure.what();
    }
}

TEST(decimal, reads_what_a_text_begins_with) {
    const struct {
        const char* text;
        std::int32_t as_long;
        std::int64_t as_int64;
    } cases[] = {
        {"", 0, 0},
        {"x1", 0, 0},
        {" \t-42abc", -42, -42},
        {"+7", 7, 7},
        {"3000000000", std::numeric_limits<std::int32_t>::max(), 3000000000},
        {"-99999999999999999999", std::numeric_limits<std::int32_t>::min(),
         std::numeric_limits<std::int64_t>::min()},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(string_to_long(c.text), c.as_long) << c.text;
        EXPECT_EQ(string_to_int64(c.text), c.as_int64) << c.text;
    }
}

TEST(decimal, checked_32_bits) {
    const struct {
        std::string text;
        const char *as_signed, *as_unsigned;
    } cases[] = {
        {"", "[] is an empty std::string.", "[] is an empty std::string."},
        {"12", "12", "12"},
        {" \t12", "12", "12"},
        {"12 ", "[12 ] includes non-numberic character.", "[12 ] includes non-numberic character."},
        {"-", "[-] includes non-numberic character.", "[-] includes non-numberic character."},
        {" ", "[ ] includes non-numberic character.", "[ ] includes non-numberic character."},
        {"-1", "-1", "4294967295"},
        {"2147483647", "2147483647", "2147483647"},
        {"2147483648", "[2147483648] overflowed.", "2147483648"},
        {"-2147483648", "-2147483648", "2147483648"},
        {"4294967295", "[4294967295] overflowed.", "4294967295"},
        {"4294967296", "[4294967296] overflowed.", "[4294967296] overflowed."},
        {"-4294967296x", "[-4294967296x] overflowed.", "[-4294967296x] overflowed."},
        {"99999999999999999999", "[99999999999999999999] overflowed.", "[99999999999999999999] overflowed."},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(outcome(string_to_int32_checked, c.text), c.as_signed);
        EXPECT_EQ(outcome(string_to_uint32_checked, c.text), c.as_unsigned);
    }
    const std::string with_nul("1\0", 2);
    EXPECT_THROW(string_to_int32_checked(with_nul), std::exception);
    EXPECT_EQ(outcome(string_to_int32_checked, std::string(200, '1')), "[" + std::string(126, '1'));
}

TEST(decimal, checked_8_and_16_bits) {
    EXPECT_EQ(outcome(string_to_int8_checked, "-128"), "-128");
    EXPECT_EQ(outcome(string_to_int8_checked, "128"), " [128] overflowed.");
    EXPECT_EQ(outcome(string_to_uint8_checked, "255"), "255");
    EXPECT_EQ(outcome(string_to_uint8_checked, "-1"), " [-1] overflowed.");
    EXPECT_EQ(outcome(string_to_int16_checked, "-32769"), " [-32769] overflowed.");
    EXPECT_EQ(outcome(string_to_uint16_checked, "65535"), "65535");
    EXPECT_EQ(outcome(string_to_uint16_checked, "65536"), " [65536] overflowed.");
    EXPECT_EQ(outcome(string_to_uint16_checked, "5000000000"), "[5000000000] overflowed.");
}

TEST(decimal, checked_64_bits) {
    const struct {
        const char *text, *as_signed, *as_unsigned;
    } cases[] = {
        {"", "[] is an empty std::string.", "[] is an empty std::string."},
        {"  ", "[  ] includes non-numberic character.", "[  ] includes non-numberic character."},
        {"\t1", "[\t1] includes non-numberic character.", "[\t1] includes non-numberic character."},
        {"+1", "[+1] includes non-numberic character.", "[+1] includes non-numberic character."},
        {"1 ", "[1 ] includes non-numberic character.", "[1 ] includes non-numberic character."},
        {"-", "[-] includes non-numberic character.", "[-] includes non-numberic character."},
        {"- 1", "[- 1] includes non-numberic character.", "[- 1] includes non-numberic character."},
        {" -1", "-1", "[ -1] includes non-numberic character."},
        {"-9223372036854775808", "-9223372036854775808",
         "[-9223372036854775808] includes non-numberic character."},
        {"-9223372036854775809", "[-9223372036854775809] overflowed.",
         "[-9223372036854775809] includes non-numberic character."},
        {"9223372036854775808", "[9223372036854775808] overflowed.", "9223372036854775808"},
        {" 18446744073709551615", "[ 18446744073709551615] overflowed.", "18446744073709551615"},
        {"18446744073709551616", "[18446744073709551616] overflowed.", "[18446744073709551616] overflowed."},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(outcome(string_to_int64_checked, c.text), c.as_signed);
        EXPECT_EQ(outcome(string_to_uint64_checked, c.text), c.as_unsigned);
    }
}

} // namespace
} // namespace plugin_support
