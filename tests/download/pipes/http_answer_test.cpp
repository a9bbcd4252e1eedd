#include "download/pipes/http/http_answer.h"
#include "download/pipes/http/http_fields.h"
#include "download/pipes/pipe_rig.h"

namespace ferrant {
namespace {

std::string describe(const http_answer& answer) {
    if (const auto* const failure = std::get_if<pipe_failure>(&answer))
        return failure->is_final ? "final" : "passing";
    if (const auto* const moved = std::get_if<redirect_answer>(&answer)) return moved->target.to_string();
    if (std::holds_alternative<sizeless_answer>(answer)) return "no size";
    const auto& [file, body] = std::get<file_answer>(answer);
    return std::to_string(file.size) + ' ' + (body ? range_queue(*body).to_short_string() : "nothing");
}

TEST(http_answers, mean_what_status_and_range_say) {
    const std::pair<http_head, const char*> cases[] = {
        {{206, 5, "bytes 10-14/6000000000"}, "6000000000 [10,5]"},
        {{206, {}, "Bytes 10-10/11"}, "11 [10,1]"},
        {{200, 20, "bytes 10-14/99"}, "20 [0,20]"},
        {{200, 20, "bytes 0-19/20"}, "20 [0,20]"},
        {{416, 3, "bytes */7"}, "7 nothing"},
        {{.status = 308, .location = "/b"}, "http://host/b"},

        {{206, 5, "bytes 10-14/14"}, "passing"},
        {{206, 5, "bytes 10-14/18446744073709551615"}, "passing"},
        {{200, range::open}, "passing"},
        {{408}, "passing"},
        {{429}, "passing"},
        {{500}, "passing"},

        {{206, 5}, "no size"},
        {{206, 5, "lines 10-14/20"}, "no size"},
        {{206, 5, "bytes 10-14/*"}, "no size"},
        {{206, 5, "bytes 10-14/99999999999999999999"}, "no size"},

        {{206, 5, "bytes 9-14/20"}, "final"},
        {{206, 5, "bytes 10-9/20"}, "final"},
        {{206, 5, "bytes */20"}, "final"},
        {{200, 5, "bytes 10-14/15"}, "final"},
        {{200, {}, "bytes 0-14/99"}, "final"},
        {{416}, "final"},
        {{302}, "final"},
        {{.status = 304, .location = "/b"}, "final"},
        {{204}, "final"},
        {{407}, "final"},
    };
    for (const auto& [head, meaning] : cases)
        EXPECT_EQ(describe(interpret_answer(head, url_of("http://host/a"), 10)), meaning)
            << head.status << ' ' << head.content_range;
}

TEST(http_answers, resolve_locations) {
    const std::pair<const char*, const char*> cases[] = {
        {"https://other:8/x?y#z", "https://other:8/x?y"},
        {"http://other?y=a/b", "http://other/?y=a/b"},
        {"//other/x", "http://other/x"},
        {"/x/./y/../z?a/../b", "http://host:81/x/z?a/../b"},
        {"x?u=http://y/", "http://host:81/a/b/x?u=http://y/"},
        {"../../../x", "http://host:81/x"},
        {"..", "http://host:81/a/"},
        {"?n", "http://host:81/a/b/c?n"},
        {"mailto:me", ""},
        {"http://other:port/", ""},
        {"http://", ""},
    };
    for (const auto& [location, url] : cases) {
        const auto target = resolve_location(url_of("http://me:secret@host:81/a/b/c?q=/r"), location);
        EXPECT_EQ(target ? target->to_string() : "", url) << location;
    }
}

TEST(http_answers, name_the_file_and_its_kind) {
    const std::pair<const char*, const char*> cases[] = {
        {"attachment; filename=a b.txt ; size=3", "a b.txt"},
        {R"(inline; name="; filename=no"; FILENAME="a;\"b\".txt")", "a;\"b\".txt"},
        {"attachment; filename*=utf-8'en'%E2%82%AC.txt; filename=euro.txt", "€.txt"},
        {"attachment; filename*=ISO-8859-1''%E4.txt", "ä.txt"},
        {"attachment; filename*=other''x; filename=\"open", "open"},
        {"attachment", ""},
    };
    for (const auto& [value, name] : cases) EXPECT_EQ(parse_disposition_name(value), name) << value;

    EXPECT_TRUE(is_page_type(""));
    EXPECT_TRUE(is_page_type("Text/HTML ; charset=utf-8"));
    EXPECT_FALSE(is_page_type("text/plain"));
}

TEST(http_answer_reader, reads_an_answer_that_comes_byte_by_byte) {
    const std::string head = "HTTP/1.1 100 Continue\r\nLocation: interim\r\n\r\n"
                             "HTTP/1.1 200 OK\r\ntransfer-encoding: chunked\r\nCONTENT-TYPE: a/b\r\n\r\n";
    const std::pair<const char*, const char*> cases[] = {
        {"2;x\r\nab\r\n3\r\ncde\r\n0\r\nContent-Type: trailer\r\n\r\n", "abcde"},
        {"0\r\n\r\n", ""},
    };
    for (const auto& [chunks, content] : cases) {
        http_answer_reader reader;
        std::string unread;
        std::string body;
        for (const char byte : head + chunks) {
            EXPECT_FALSE(reader.is_complete());
            const auto [consumed, piece] = reader.read(unread += byte);
            body += piece;
            unread.erase(0, consumed);
        }
        EXPECT_TRUE(reader.keeps_connection());
        EXPECT_EQ(reader.head(),
                  (http_head{.status = 200, .content_type = "a/b", .transfer_encoding = "chunked"}));
        EXPECT_EQ(body, content);
    }
}

TEST(http_answer_reader, limits_heads_but_not_bodies) {
    http_answer_reader large;
    large.read("HTTP/1.1 200 OK\r\nContent-Length: 6000000000\r\n\r\n");
    EXPECT_EQ(large.head().content_length, 6'000'000'000u);
    EXPECT_FALSE(large.is_broken());

    http_answer_reader endless;
    for (int i = 0; i < 10'000; ++i) endless.read("HTTP/1.1 100 Continue\r\n\r\n");
    EXPECT_TRUE(endless.is_broken());
    EXPECT_FALSE(endless.has_head());
}

} // namespace
} // namespace ferrant
