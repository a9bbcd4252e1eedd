#include "plugin_support/url/url_codec.h"

#include "support/gbk_service.h"

#include <gtest/gtest.h>

namespace plugin_support {
namespace {

TEST(url_codec, escapes_and_decodes) {
    const struct {
        std::string text, decoded, normalized, encoded, encoded_reserved;
    } cases[] = {
        {"abc", "abc", "abc", "abc", "abc"},
        {"%41%2F%2f", "A//", "A%2F%2f", "%41%2F%2f", "%41%2F%2f"},
        {"100%", "100%", "100%", "100%25", "100%25"},
        {"100%4", "100%4", "100%4", "100%254", "100%254"},
        {"%zz", "%zz", "%zz", "%25zz", "%25zz"},
        {"a b\t\"~", "a b\t\"~", "a b\t\"~", "a%20b%09%22%7E", "a%20b%09%22%7E"},
        {"a/b?c=d&e", "a/b?c=d&e", "a/b?c=d&e", "a/b?c=d&e", "a%2Fb%3Fc%3Dd%26e"},
        {chinese, chinese, chinese, chinese, chinese},
        {"%E4%B8%AD%E6%96%87", chinese, chinese, "%E4%B8%AD%E6%96%87", "%E4%B8%AD%E6%96%87"},
        {"%00", std::string(1, '\0'), std::string(1, '\0'), "%00", "%00"},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(url_decode(c.text), c.decoded) << c.text;
        EXPECT_EQ(url_normalize_path(c.text), c.normalized) << c.text;
        EXPECT_EQ(url_encode_keep_escapes(c.text), c.encoded) << c.text;
        EXPECT_EQ(url_encode_reserved(c.text), c.encoded_reserved) << c.text;
    }
}

TEST(url_codec, encodes_by_code_page) {
    const std::string long_text = chinese_gbk + std::string(1024, 'x');
    const struct {
        std::string text;
        std::uint32_t code_page;
        std::string encoded;
    } cases[] = {
        {chinese + " /%41%", 65001, "%E4%B8%AD%E6%96%87%20/%41%25"},
        {chinese, 0, "%E4%B8%AD%E6%96%87"},
        {chinese_gbk + " a", 936, "%D6%D0%CE%C4%20a"},
        {"he\xCC.zip", 1258, "he\xCC.zip"},              // an accented letter in two bytes, not in one
        {"\x80", 65001, "\x80"},                         // one byte by itself
        {chinese_gbk + " a", 65001, chinese_gbk + " a"}, // not UTF-8
        {long_text, 936, long_text},
        {"a b", 1, "a b"}, // no such code page
        {"", 936, ""},
    };
    for (const auto& c : cases) EXPECT_EQ(url_encode(c.text, c.code_page), c.encoded) << c.text;
    EXPECT_EQ(url_encode_detected(chinese), "%E4%B8%AD%E6%96%87");
    EXPECT_EQ(url_encode_ansi(chinese), "%E4%B8%AD%E6%96%87");
}

} // namespace
} // namespace plugin_support
