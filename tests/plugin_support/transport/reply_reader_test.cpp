#include "plugin_support/transport/reply_reader.h"

#include <gtest/gtest.h>

namespace plugin_support {
namespace {

using namespace std::string_literals;

const reply_reader http = reply_reader::for_http();
const reply_reader wrapped = reply_reader::for_wrapped_command();
const reply_reader bare = reply_reader::for_bare_command(6);

std::string http_reply(const std::string& status, const std::string& length, const std::string& body) {
    return "HTTP/1.1 " + status + "\r\nContent-Length:" + length + "\r\nServer: any\r\n\r\n" + body;
}

// Returns a reply whose head, with its empty line, has this length.
std::string reply_with_head_of(std::size_t length) {
    const std::string shortest = http_reply("200 OK", "1", "");
    return http_reply("200 OK" + std::string(length - shortest.size(), ' '), "1", "x");
}

// Returns the content, "broken" or "unfinished".
std::string read(reply_reader reader, std::initializer_list<std::string_view> pieces) {
    for (const std::string_view piece : pieces)
        if (!reader.is_broken()) reader.feed(piece);
    if (reader.is_broken()) return "broken";
    return reader.is_complete() ? std::move(reader).take_content() : "unfinished";
}

TEST(reply_reader, gives_the_same_result_wherever_a_reply_is_split) {
    const std::string binary = "a\0\r\n\r\nb"s;
    const struct {
        const reply_reader& reader;
        std::string reply, expected;
    } cases[] = {
        {wrapped, http_reply("200 OK", " 7", binary), binary},
        {wrapped, http_reply("200 OK", "7", "short"), "unfinished"},
        {wrapped, http_reply("200 OK", " 0", ""), "broken"},
        {wrapped, http_reply("404 Not Found", " 6", "200 OK"), "broken"},
        {wrapped, "HTTP/1.1 200\r\nx-content-length: 9\r\ncontent-length: 2\r\n\r\nok", "ok"},
        {http, http_reply("404 Not Found", " 4", "gone"), "gone"},
        {http, http_reply("200 OK", " 0", ""), ""},
        {http, http_reply("200 OK", " -1", "x"), "broken"},
        {http, http_reply("200 OK", " 268435456", "x"), "unfinished"},
        {http, http_reply("200 OK", " 268435457", "x"), "broken"},
        {http, http_reply("200 OK", " 18446744073709551617", "x"), "broken"},
        {http, "HTTP/1.1 200 OK\r\n\r\nContent-Length: 1", "broken"},
        {http, reply_with_head_of(8192), "x"},
        {http, reply_with_head_of(8193), "broken"},
        {bare, "gg\0\0\0\3abc"s, "gg\0\0\0\3abc"s},
        {bare, "gg\0\0\0\0"s, "gg\0\0\0\0"s},
        {bare, "gg\0\0\0\3ab"s, "unfinished"},
        {bare, "gg\x10\0\0\0x"s, "unfinished"},
        {bare, "gg\x10\0\0\1x"s, "broken"},
        {bare, "gg\xFF\xFF\xFF\xFFx"s, "broken"},
    };
    for (const auto& each : cases) {
        const std::string_view reply = each.reply;
        for (std::size_t split = 0; split < reply.size(); ++split)
            ASSERT_EQ(read(each.reader, {reply.substr(0, split), reply.substr(split)}), each.expected)
                << reply.substr(0, 60) << " split at " << split;
    }
}

TEST(reply_reader, notices_when_no_other_request_may_follow) {
    const std::pair<std::string, bool> cases[] = {
        {"HTTP/1.1 200 OK", false},
        {"HTTP/1.1 200 OK\r\nconnection:Close", true},
        {"HTTP/1.1 200 OK\r\nProxy-Connection: close", true},
        {"HTTP/1.0 200 OK", true},
        {"HTTP/1.0 200 OK\r\nConnection: Keep-Alive", false},
    };
    for (const auto& [start, expected] : cases) {
        reply_reader reader = http;
        reader.feed(start + "\r\nContent-Length: 17\r\n\r\nConnection: close");
        EXPECT_EQ(reader.ends_connection(), expected) << start;
    }
}

TEST(reply_reader, refuses_more_bytes_than_were_announced) {
    EXPECT_EQ(read(http, {http_reply("200 OK", " 2", "abc")}), "broken");
    EXPECT_EQ(read(bare, {"gg\0\0\0\2abc"s}), "broken");
}

} // namespace
} // namespace plugin_support
