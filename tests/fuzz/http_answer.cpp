// Fuzzes what an HTTP pipe makes of a server's bytes.
#include "download/pipes/http/http_answer.h"
#include "download/pipes/http/http_request.h"
#include "fuzz/fuzzer.h"
#include "plugin_support/base/assertion.h"

using namespace ferrant;

namespace {

struct reading {
    std::optional<http_head> head;
    std::string body;
    bool is_complete = false;
};

// Reads the input as it arrives in parts of this size. Each part has memory of its own, for the sanitizer.
reading read_in_parts(std::string_view input, std::size_t part_size) {
    http_answer_reader reader;
    reading result;
    std::string unread;
    for (std::size_t at = 0; at < input.size() && !reader.is_broken() && !reader.is_complete();
         at += part_size) {
        unread.append(input.substr(at, part_size));
        for (std::size_t consumed = 1; consumed != 0; unread.erase(0, consumed)) {
            const std::vector<char> exact(unread.begin(), unread.end());
            const auto progress = reader.read({exact.data(), exact.size()});
            result.body.append(progress.body);
            consumed = progress.consumed;
            vorhelm_assert(progress.body.size() <= consumed && consumed <= unread.size());
        }
    }
    reader.read_end();
    vorhelm_assert(reader.is_complete() != reader.is_broken());
    if (reader.has_head()) result.head = reader.head();
    result.is_complete = reader.is_complete();
    return result;
}

void check_meaning(const reading& read) {
    plugin_support::url_record url;
    parse_url("http://me:secret@127.0.0.1/a/b?c", url);
    const http_answer answer = interpret_answer(*read.head, url, 2);
    if (const auto* const given = std::get_if<file_answer>(&answer); given && given->body) {
        const range body = *given->body;
        vorhelm_assert(body.pos() == (given->file.has_ranges ? 2 : 0));
        vorhelm_assert(body.end() <= given->file.size || (body.is_full_range() && given->file.size == 0));
    }
    if (const auto* const moved = std::get_if<redirect_answer>(&answer)) {
        // No redirect adds a line to the next request.
        const auto resource = platform::make_object<server_resource>(url, url, true);
        const auto lines = [&](const plugin_support::url_record& target) {
            return std::ranges::count(make_range_request(*resource, target, {}, nullptr).value_or(""), '\n');
        };
        vorhelm_assert(lines(moved->target) <= lines(url));
    }
}

} // namespace

std::vector<std::string> fuzz_seeds() {
    return {
        "HTTP/1.1 206 Partial Content\r\nContent-Range: bytes 2-6/10\r\nContent-Length: 5\r\n\r\n23456",
        "HTTP/1.1 100 Continue\r\n\r\nHTTP/1.1 200 OK\r\nTransfer-Encoding: chunked\r\n\r\n"
        "3;x=y\r\nabc\r\n10\r\n0123456789abcdef\r\n0\r\nLocation: trailer\r\n\r\n",
        "HTTP/1.0 200 OK\r\nContent-Type: text/html;\r\n charset=x\r\nContent-Disposition: attachment; "
        "filename=\"a\\\"b\"; filename*=UTF-8''%E2%82%AC.txt\r\n\r\nto the end",
        "HTTP/1.1 416 No\r\nContent-Range: bytes */0\r\nContent-Length: 0\r\nConnection: close\r\n\r\n",
        "HTTP/1.1 302 Found\r\nLocation: ../x/./y?z#f\r\n\r\n",
        "HTTP/1.1 307 Moved\r\nLocation: https://you@localhost:8443?q\r\n\r\n",
    };
}

// How the bytes are split makes no difference to a whole answer, and a broken one gives no wrong bytes.
void fuzz_one(std::string_view input) {
    const reading whole = read_in_parts(input, input.size());
    for (const std::size_t part_size : {1, 7}) {
        const reading split = read_in_parts(input, part_size);
        vorhelm_assert(split.head == whole.head);
        vorhelm_assert(split.is_complete == whole.is_complete);
        vorhelm_assert(split.body == whole.body);
    }
    if (!whole.head) return;
    const auto length = whole.head->content_length;
    if (length && whole.is_complete && whole.head->status == 200)
        vorhelm_assert(whole.body.size() == *length);
    check_meaning(whole);
}
