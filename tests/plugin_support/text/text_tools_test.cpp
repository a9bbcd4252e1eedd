#include "plugin_support/text/text_tools.h"

#include <cstring>
#include <gmock/gmock.h>

namespace plugin_support {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

TEST(text_tools, splits) {
    std::vector<std::string> fields = {"old"};
    split_string(",a,,b,", ',', fields);
    EXPECT_THAT(fields, ElementsAre("", "a", "", "b"));
    fields = {"x;y"};
    split_string(fields[0], ';', fields);
    EXPECT_THAT(fields, ElementsAre("x", "y"));
    split_string("", ';', fields);
    EXPECT_THAT(fields, IsEmpty());
}

TEST(text_tools, changes_the_case_of_ascii_letters_only) {
    EXPECT_EQ(to_upper("azAZ09{\u00E4"), "AZAZ09{\u00E4");
    EXPECT_EQ(to_lower("azAZ09[\u00C4"), "azaz09[\u00C4");
}

TEST(text_tools, detects_multibyte_texts) {
    EXPECT_TRUE(string_has_multibyte_chars("a\u4E2D"));
    EXPECT_FALSE(string_has_multibyte_chars("a"));
    EXPECT_FALSE(has_multibyte_chars("a\u4E2D", 1));
    EXPECT_FALSE(has_multibyte_chars(nullptr, 3));
}

TEST(text_tools, finds_the_end_of_a_line) {
    std::size_t position = 7;
    EXPECT_FALSE(find_crlf("a\rb\nc\r\n", 6, position)); // the line feed lies beyond the length
    EXPECT_EQ(position, 7);
    EXPECT_TRUE(find_crlf("a\rb\nc\r\n", 7, position));
    EXPECT_EQ(position, 5);
}

TEST(text_tools, parses_replies) {
    const struct {
        const char* line;
        int code; // 0 if it is rejected
        const char* text;
    } cases[] = {
        {"220 Ready", 220, "Ready"},
        {"220", 220, ""},
        {"220 ", 220, ""},
        {"220-Welcome", 0, ""},
        {"22", 0, ""},
        {"-22 x", 0, ""},
        {"2 2 x", 0, ""},
        {"22x y", 0, ""},
    };
    for (const auto& c : cases) {
        int code = 0;
        std::string text;
        EXPECT_EQ(parse_reply_line(c.line, std::strlen(c.line), code, text), c.code != 0) << c.line;
        EXPECT_EQ(code, c.code) << c.line;
        EXPECT_EQ(text, c.text) << c.line;
    }
}

} // namespace
} // namespace plugin_support
