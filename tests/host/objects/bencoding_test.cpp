#include "host/objects/bencoding.h"

#include <gtest/gtest.h>

namespace {

using namespace pindrel::bencoding;

std::string round_trip(std::string_view text) {
    const auto value = decode(text);
    return value ? encode(*value) : "refused";
}

TEST(bencoding, reads_back_what_it_writes) {
    const struct {
        std::string_view text, written;
    } cases[] = {
        {"i-7e", "i-7e"},
        {"i +9223372036854775807 e", "i9223372036854775807e"},
        {"0:", "0:"},
        {"3:a e", "3:a e"},
        {"le", "le"},
        {"l i1e l e 1:xe", "li1ele1:xe"},
        {" d 1:a i 5 e e", "d1:ai5ee"},
        {"d1:bi2e1:ai1ee", "d1:ai1e1:bi2ee"}, // sorted by name
        {"d1:ai1e1:ai2ee", "d1:ai1ee"},       // the first of two equal names
        {"i1e and what follows it", "i1e"},
        {std::string_view("3:a\0b", 5), std::string_view("3:a\0b", 5)},
    };
    for (const auto& each : cases) EXPECT_EQ(round_trip(each.text), each.written) << each.text;
}

TEST(bencoding, refuses_what_is_malformed) {
    for (const std::string_view text : {"",
                                        " ",
                                        "x",
                                        "i5",
                                        "ie",
                                        "i+-5e",
                                        "i5.5e",
                                        "i9223372036854775808e",
                                        "5:abcd",
                                        "-1:a",
                                        "4294967297:a",
                                        "99999999999999999999:a",
                                        "1",
                                        "1a",
                                        "l",
                                        "li1e",
                                        "d",
                                        "di1ei2ee",
                                        "d1:a",
                                        "d1:ai1e",
                                        "d1:ae"})
        EXPECT_EQ(round_trip(text), "refused") << text;
}

TEST(bencoding, limits_how_deep_values_nest) {
    const auto nested = [](std::size_t levels) {
        return std::string(levels, 'l') + std::string(levels, 'e');
    };
    EXPECT_EQ(round_trip(nested(100)), nested(100));
    EXPECT_EQ(round_trip(nested(101)), "refused");
    EXPECT_EQ(round_trip(std::string(1'000'000, 'l')), "refused");
}

} // namespace
