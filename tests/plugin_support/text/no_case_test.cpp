#include "plugin_support/text/no_case.h"

#include <gtest/gtest.h>

namespace plugin_support {
namespace {

TEST(no_case, finds_and_compares) {
    EXPECT_EQ(find_no_case("Content-LENGTH: 5", "length"), 8u);
    EXPECT_EQ(find_no_case("Content", "length"), std::string_view::npos);
    EXPECT_EQ(find_no_case("", ""), 0u);
    EXPECT_EQ(find_no_case_w(u"C:\\Norvek", u"norVEK"), 3u);
    EXPECT_TRUE(equals_no_case("HTTP", "http"));
    EXPECT_FALSE(equals_no_case("http", "https"));
    EXPECT_FALSE(equals_no_case("https", "http"));
    EXPECT_FALSE(equals_no_case("\u00C4", "\u00E4"));
    EXPECT_TRUE(equals_no_case_w(u"HTTP", u"http"));
}

} // namespace
} // namespace plugin_support
