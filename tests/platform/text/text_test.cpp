#include "platform/text/text.h"

#include "platform/error.h"

#include <gmock/gmock.h>

namespace {

using namespace platform;
using namespace std::string_view_literals;

TEST(text, goes_to_utf16_and_back) {
    const struct {
        std::string_view utf8;
        std::u16string_view utf16;
    } cases[] = {
        {""sv, u""sv},
        {"plain ASCII, longer than a machine word"sv, u"plain ASCII, longer than a machine word"sv},
        {"a\0b"sv, u"a\0b"sv},
        {"\x7F\u0080\u07FF\u0800\uFFFF"sv, u"\x7F\u0080\u07FF\u0800\uFFFF"sv},
        {"ASCII before \U00010000 and \U0010FFFF after"sv, u"ASCII before \U00010000 and \U0010FFFF after"sv},
        {"\uD7FF\uE000"sv, u"\uD7FF\uE000"sv}, // around the surrogates
    };
    for (const auto& [utf8, utf16] : cases) {
        EXPECT_EQ(to_utf16(utf8), utf16) << utf8;
        EXPECT_EQ(to_utf8(utf16), utf8) << utf8;
        EXPECT_TRUE(is_utf8(utf8)) << utf8;
    }
}

TEST(text, replaces_what_is_not_well_formed) {
    const struct {
        std::string_view utf8;
        std::u16string_view utf16;
    } cases[] = {
        {"a\x80z", u"a\uFFFDz"},                           // a continuation without its lead
        {"a\xE4\xB8z", u"a\uFFFDz"},                       // two bytes of three
        {"\xE4\xB8", u"\uFFFD"},                           // the same at the end
        {"\xF0\x9F\x98", u"\uFFFD"},                       // three bytes of four
        {"\xC0\xAF", u"\uFFFD\uFFFD"},                     // an overlong slash
        {"\xE0\x80\xAF", u"\uFFFD\uFFFD\uFFFD"},           // and a longer one
        {"\xED\xA0\x80", u"\uFFFD\uFFFD\uFFFD"},           // a surrogate
        {"\xF4\x90\x80\x80", u"\uFFFD\uFFFD\uFFFD\uFFFD"}, // beyond U+10FFFF
        {"\xFF\xE4\xB8\xAD", u"\uFFFD\u4E2D"},
    };
    for (const auto& [utf8, utf16] : cases) {
        EXPECT_EQ(to_utf16(utf8), utf16) << testing::PrintToString(utf8);
        EXPECT_FALSE(is_utf8(utf8)) << testing::PrintToString(utf8);
    }
    const char16_t high = 0xD83D, low = 0xDE00;
    EXPECT_EQ(to_utf8(std::u16string{high, u'a', low, low, high}), "\uFFFDa\uFFFD\uFFFD\uFFFD");
}

TEST(text, knows_code_pages_by_number) {
    const struct {
        std::uint32_t code_page;
        std::string_view bytes;
        std::u16string_view text;
    } cases[] = {
        {0, "\xE4\xB8\xAD", u"\u4E2D"},
        {65001, "\xE4\xB8\xAD", u"\u4E2D"},
        {936, "\xD6\xD0\xCE\xC4 a", u"\u4E2D\u6587 a"},
        {950, "\xA4\xA4\xA4\xE5", u"\u4E2D\u6587"},
        {932, "\x93\xFA\x96\x7B\\", u"\u65E5\u672C\\"},
        {949, "\xC7\xD1\xB1\xDB", u"\uD55C\uAE00"},
        {1250, "\xB9\xE8", u"\u0105\u010D"},
        {1251, "\xCF\xF0\xE8", u"\u041F\u0440\u0438"},
        {1252, "\x80\xE9", u"\u20AC\u00E9"},
        {1255, "\xE0\xE1", u"\u05D0\u05D1"},
        {1258, "\xE9 a", u"\u00E9 a"},
        {20127, "abc", u"abc"},
        {28591, "\xE9\xFF", u"\u00E9\u00FF"},
    };
    for (const auto& [code_page, bytes, text] : cases) {
        EXPECT_EQ(from_code_page(code_page, bytes), text) << code_page;
        EXPECT_EQ(to_code_page(code_page, text), bytes) << code_page;
    }
}

TEST(text, replaces_what_a_code_page_lacks) {
    EXPECT_EQ(to_code_page(936, u"a\U0001F600b\uFFFFc", '_'), "a_b_c");
    EXPECT_EQ(to_code_page(20127, u"caf\u00E9"), "caf?");
    EXPECT_EQ(from_code_page(20127, "caf\xE9!"), u"caf\uFFFD!");
    EXPECT_EQ(from_code_page(936, "a\xD6"), u"a\uFFFD");
    // longer than the converter's buffer, whose end then falls inside a character
    std::string bytes = "a";
    std::u16string text = u"a";
    for (int i = 0; i < 5000; ++i) {
        bytes += "\xD6\xD0";
        text += u'\u4E2D';
    }
    EXPECT_EQ(from_code_page(936, bytes), text);
    EXPECT_EQ(to_code_page(936, text), bytes);
}

TEST(text, fills_buffers_of_callers) {
    char16_t wide[2];
    EXPECT_EQ(from_code_page(936, "\xD6\xD0\xCE\xC4", wide), 2u);
    const std::u16string_view text(wide, 2);
    EXPECT_EQ(text, u"\u4E2D\u6587");
    char narrow[4];
    EXPECT_EQ(to_code_page(936, text, narrow), 4u);
    EXPECT_EQ(std::string_view(narrow, 4), "\xD6\xD0\xCE\xC4");

    const auto error_of = [](std::size_t written) { return written == 0 ? last_error() : no_error; };
    EXPECT_EQ(error_of(from_code_page(0, "abc", wide)), insufficient_buffer);
    EXPECT_EQ(error_of(to_code_page(0, u"abcde", narrow)), insufficient_buffer);
    EXPECT_EQ(error_of(from_code_page(0, "", wide)), invalid_parameter);
    EXPECT_EQ(error_of(from_code_page(4711, "a", wide)), invalid_parameter);
}

TEST(text, detects_its_code_page) {
    EXPECT_EQ(detect_code_page(""), 20127u);
    EXPECT_EQ(detect_code_page("plain"), 20127u);
    EXPECT_EQ(detect_code_page("\xE4\xB8\xAD"), 65001u);
    const std::u16string_view chinese = u"\u6211\u4EEC\u628A\u6587\u4EF6\u653E\u5728\u7F51\u7EDC\u4E0A\uFF0C"
                                        u"\u8BA9\u5927\u5BB6\u90FD\u80FD\u4E0B\u8F7D\u548C\u4F7F\u7528\u3002";
    EXPECT_EQ(detect_code_page(*to_code_page(936, chinese)), 936u);
    const std::u16string_view russian =
        u"\u041C\u044B \u0445\u0440\u0430\u043D\u0438\u043C \u0444\u0430\u0439"
        u"\u043B\u044B \u0432 \u0441\u0435\u0442\u0438";
    EXPECT_EQ(detect_code_page(*to_code_page(1251, russian)), 1251u);
}

TEST(text, folds_only_a_to_z) {
    EXPECT_EQ(to_lower("MiXeD \u00C4\u0130[]"), "mixed \u00C4\u0130[]");
    EXPECT_TRUE(equal_ignoring_case("Pindrel.DLL", "pindrel.dll"));
    EXPECT_FALSE(equal_ignoring_case("\u00C4", "\u00E4"));
    EXPECT_FALSE(equal_ignoring_case("a", "ab"));
    EXPECT_LT(compare_ignoring_case("a", "B"), 0);
    EXPECT_GT(compare_ignoring_case("ab", "A"), 0);
    EXPECT_LT(compare_ignoring_case("z", "\u00E4"), 0); // bytes, not signed characters
    EXPECT_EQ(compare_ignoring_case("FILE", "file"), 0);
    EXPECT_LT(compare_ignoring_case("a long name A", "a long name b"), 0);
    EXPECT_GT(compare_ignoring_case("a long name ab", "a long name a"), 0);
}

} // namespace
