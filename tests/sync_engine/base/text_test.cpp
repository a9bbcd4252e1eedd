#include "sync_engine/base/split.h"

#include <gmock/gmock.h>

namespace halvesta {
namespace {

using testing::ElementsAre;
using testing::Pair;

TEST(text, loses_the_white_space_at_its_ends) {
    const struct {
        std::u16string text;
        trim_ends ends;
        std::u16string trimmed;
        int found;
    } cases[] = {
        {u"  x\t", trim_both, u"x", trim_both},
        {u"x", trim_both, u"x", 0},
        {u"   ", trim_both, u"", trim_both},
        {u"   ", trim_end, u"", trim_end},
        {u"", trim_both, u"", 0},
        {u"x ", trim_start, u"x ", 0},
        {u" x y ", trim_end, u" x y", trim_end},
    };
    for (const auto& c : cases) {
        std::u16string wide = u"old";
        std::string narrow = wide_to_utf8(c.text);
        EXPECT_EQ(trim_blanks(c.text, c.ends, wide), c.found) << narrow;
        EXPECT_EQ(wide, c.trimmed);
        EXPECT_EQ(trim_blanks(narrow, c.ends, narrow), c.found) << narrow;
        EXPECT_EQ(narrow, wide_to_utf8(c.trimmed));
    }
    std::u16string wide;
    EXPECT_EQ(trim_blanks(u"\u3000\u200Bx\u00A0", trim_both, wide), trim_both);
    EXPECT_EQ(wide, u"\u200Bx"); // zero width, but not white space
}

TEST(text, is_compared_in_the_case_asked_for) {
    EXPECT_FALSE(starts_with_ascii("ABCdef", "abc", true));
    EXPECT_TRUE(starts_with_ascii("ABCdef", "abc", false));
    EXPECT_FALSE(starts_with_ascii("ab", "abc", false));
    EXPECT_FALSE(starts_with_wide(u"ABCdef", u"abc", true));
    EXPECT_TRUE(starts_with_wide(u"ABCdef", u"abc", false));
    EXPECT_FALSE(starts_with_wide(u"ab", u"abc", false));
    EXPECT_TRUE(equals_lower_ascii("GZ", "gz"));
    EXPECT_TRUE(equals_lower_ascii(u"GZ", "gz"));
    EXPECT_FALSE(equals_lower_ascii(u"gz", "GZ"));
    EXPECT_FALSE(equals_lower_ascii(u"gzip", "gz"));
}

TEST(url_escape, leaves_alone_what_is_escaped) {
    EXPECT_EQ(url_escape("/a b%20c%2x%4\"\n~\xC3\xA9?x=[1]"),
              "/a%20b%20c%252x%254%22%0A%7E\xC3\xA9?x=%5B1%5D");
}

TEST(split, keeps_empty_pieces) {
    std::vector<std::string> pieces = {"old"};
    split_string_trimmed("", ';', pieces);
    split_string_trimmed(";", ';', pieces);
    split_string_trimmed(" a ; b", ';', pieces);
    EXPECT_THAT(pieces, ElementsAre("old", "", "", "", "a", "b"));
    pieces.clear();
    split_string_untrimmed(" a ; b", ';', pieces);
    split_string_at_text("a, b,,", ",,", pieces);
    EXPECT_THAT(pieces, ElementsAre(" a ", " b", "a, b", ""));
}

TEST(split, reads_keys_and_values) {
    std::string key;
    std::vector<std::string> values;
    EXPECT_TRUE(split_key_value("k==v", '=', key, values));
    EXPECT_THAT(values, ElementsAre("v"));
    EXPECT_FALSE(split_key_value("k=", '=', key, values));
    EXPECT_EQ(key, "k");
    EXPECT_TRUE(values.empty());

    std::vector<std::pair<std::string, std::string>> pairs;
    EXPECT_FALSE(parse_key_value_list("a=1, b = 2 ,,c", '=', ',', pairs));
    EXPECT_THAT(pairs, ElementsAre(Pair("a", "1"), Pair("b ", " 2"), Pair("", "")));
    EXPECT_TRUE(parse_key_value_list("a=1", '=', ',', pairs));
}

} // namespace
} // namespace halvesta
