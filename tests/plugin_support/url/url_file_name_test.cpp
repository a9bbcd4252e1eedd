#include "plugin_support/url/url_file_name.h"

#include "plugin_support/text/charset.h"
#include "support/gbk_service.h"

#include <gtest/gtest.h>

namespace plugin_support {
namespace {

TEST(url_file_name, is_always_one_that_a_file_can_have) {
    const std::string very_long(2000, 'x');
    const struct {
        std::string url, name;
    } cases[] = {
        {"http://host/a/b.zip", "b.zip"},
        {"http://host/a/b.zip \t", "b.zip"},
        {"http://host/a/", "index.html"},
        {"", "index.html"},
        {"http://host/get.php?id=1&file=a/b", "get.php"},
        {"http://host/get?url=http://other/b.zip&x=1", "b.zip"},
        {"http://host/a%20b%2Bc.zip", "a b%2Bc.zip"},
        {"http://host/%E4%B8%AD%E6%96%87.zip", chinese + ".zip"},

        // Characters that no name may contain.
        {"http://host/a%5Cb.zip", "b.zip"},
        {"http://host/%3Cb%3E.zip", "b"},
        {"http://host/*a*b", "a"},
        {"http://host/a.zip%00.txt", "a.zip"},
        {"http://host/%00%0Aa.zip%1F", "a.zip"},
        {"http://host/..", "index.html"},
        {"http://host/%2e", "index.html"},
        {"http://host/%2e%2e%00", "index.html"},
        {"http://host/%FF.zip", "\uFFFD.zip"},

        // An extension further on.
        {"http://host/name:film-1.rmvb", "film-1.rmvb"},
        {"http://host/name:film.RMVB,more", "film.RMVB"},
        {"http://host/name:film.rmvbx", "name"},
        {"http://host/name:.zip", "name"},
        {"http://host/name:a.mp3x b.mp3", "b.mp3"},
        {"http://host/name:a.zip b.exe", "b.exe"},
        {"http://host/get?a.zip", "a.zip"},
        {"http://host/get?name=a.zip&b.exe", "a.zip"},
        {"get?id=1&a.zip", "a.zip"},
        {"http://host/" + very_long + ":a.zip", very_long},
    };
    for (const auto& c : cases) EXPECT_EQ(get_file_name_from_url(c.url), c.name) << c.url;
}

TEST(url_file_name, is_utf_8_whatever_the_servers_encoding) {
    bool alive = false;
    charset_analyser::instance().set_mlang(platform::make_object<gbk_service>(alive).get());
    EXPECT_EQ(get_file_name_from_url("http://host/%D6%D0%CE%C4.zip"), chinese + ".zip");
    charset_analyser::instance().release();
}

} // namespace
} // namespace plugin_support
