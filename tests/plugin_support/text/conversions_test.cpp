#include "plugin_support/files/file_version.h"
#include "plugin_support/machine/address_text.h"
#include "plugin_support/text/base64.h"
#include "plugin_support/text/text_tools.h"
#include "plugin_support/wire/block_buffer.h"
#include "plugin_support/wire/block_size.h"

#include <gmock/gmock.h>

namespace plugin_support {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

TEST(base64, writes_and_reads) {
    const struct {
        const char *bytes, *text;
    } cases[] = {{"", ""}, {"f", "Zg=="}, {"fo", "Zm8="}, {"foo", "Zm9v"}, {"\xFB\xFF\xFE", "+//+"}};
    for (const auto& c : cases) {
        EXPECT_EQ(base64_encode(c.bytes), c.text);
        EXPECT_EQ(base64_decode(c.text), c.bytes);
    }
    EXPECT_EQ(base64_decode("Zm9vZm8"), "foo") << "an incomplete group is ignored";
    EXPECT_EQ(base64_decode("Zg==Zm9v"), "ffoo") << "texts may follow each other";
    EXPECT_EQ(base64_decode("Zm9vZ*9v"), "") << "a foreign character spoils it all";
}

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

TEST(block_buffer, is_read_in_pieces) {
    block_buffer buffer(5);
    EXPECT_FALSE(buffer.has_unread());
    EXPECT_TRUE(buffer.assign("abcde", 5));
    char read[8] = {};
    EXPECT_EQ(buffer.read(read, 2), 2);
    EXPECT_FALSE(buffer.assign("123456", 6)) << "more than it holds";
    EXPECT_EQ(buffer.read(read + 2, 6), 3);
    EXPECT_STREQ(read, "abcde");
    EXPECT_FALSE(buffer.has_unread());
    EXPECT_TRUE(buffer.assign("x", 1));
    EXPECT_TRUE(buffer.has_unread());
}

TEST(address_text, writes_and_reads) {
    sockaddr_in address{};
    address.sin_addr.s_addr = string_to_ipv4("10.1.2.255");
    address.sin_port = htons(8080);
    EXPECT_EQ(sockaddr_to_string(address), "10.1.2.255 : 8080");
    EXPECT_EQ(ip_to_string(htonl(0x7F000001)), "127.0.0.1");
    EXPECT_EQ(string_to_ipv4("10.1.2.256"), INADDR_NONE);
}

TEST(file_version, is_written_with_dots) {
    EXPECT_EQ(file_version_string("Rook.dll"), "1.2.3.40000");
    EXPECT_EQ(file_version_string("nothing.dll"), "");
}

TEST(block_size, grows_with_the_file) {
    constexpr std::uint64_t KiB = 1024, MiB = 1024 * KiB;
    const struct {
        std::uint64_t file, block;
    } cases[] = {
        {0, 0},
        {256 * KiB - 1, 256 * KiB - 1},
        {128 * MiB, 256 * KiB},
        {128 * MiB + 1, 512 * KiB},
        {256 * MiB + 1, MiB},
        {512 * MiB, MiB},
        {512 * MiB + 1, 2 * MiB},
    };
    for (const auto& c : cases) EXPECT_EQ(block_size_for_file_size(c.file), c.block) << c.file;
}

} // namespace
} // namespace plugin_support
