/*
 * Tests which answers of the server lead to a start of the updater, and which URLs are handed on
 * to it.
 */
#include "plugins/update/updater.h"

#include <gtest/gtest.h>

namespace quorel {
namespace {

TEST(updater, stays_away_unless_there_is_an_update_or_somebody_asks) {
    EXPECT_FALSE(on_update_info(update_mode::automatic, {}));
    EXPECT_FALSE(on_no_answer(update_mode::automatic, "connect"));
    EXPECT_TRUE(on_update_info(update_mode::manual, {}));
}

TEST(updater, gets_only_web_urls) {
    // The result is used without a check, so a URL that is refused must still start the updater,
    // only with an empty update_file.
    const auto passed = [](const std::string& url) {
        return on_update_info(update_mode::automatic, {.xml_url = url, .has_update = true})->update_file;
    };
    for (const char* const url : {"http://a/b.xml", "HTTPS://a:1/b?c=d&e=%20#f"}) EXPECT_EQ(passed(url), url);
    // Blanks, quotes and control characters are refused, as is a scheme other than http or https.
    for (const char* const url :
         {"", "-force", "file:///a", "ftp://a/b", " http://a", "http://a -force", "http://a\t", "http://a\n",
          "http://a\"", "http://a'", "http://a\x7F", "httpx://a"})
        EXPECT_EQ(passed(url), "") << url;
}

} // namespace
} // namespace quorel
