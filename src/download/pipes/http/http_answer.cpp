#include "download/pipes/http/http_answer.h"

#include "download/pipes/http/http_fields.h"

namespace ferrant {
namespace {

enum http_status : std::uint32_t {
    ok = 200,
    partial_content = 206,
    moved_permanently = 301,
    found = 302,
    see_other = 303,
    temporary_redirect = 307,
    permanent_redirect = 308,
    request_timeout = 408,
    range_not_satisfiable = 416,
    too_many_requests = 429,
};

http_answer make_file_answer(const http_head& head, std::uint64_t size, std::optional<range> body) {
    if (size > file_description::max_size)
        return pipe_failure::passing("the answer names an impossible size");
    if (body && names_compression(head.transfer_encoding))
        return pipe_failure::final("the answer is compressed");
    return file_answer{{.size = size,
                        .has_ranges = head.status != ok,
                        .is_page = is_page_type(head.content_type),
                        .has_type = !head.content_type.empty(),
                        .name = parse_disposition_name(head.content_disposition),
                        .last_modified = head.last_modified},
                       body};
}

http_answer interpret_whole(const http_head& head, bool is_ftp) {
    // Only here: a server that compresses on the way serves no ranges, so a 206 brings the file as it is
    // stored. Of a file from an FTP server, a proxy only guesses the coding from the name.
    if (names_compression(head.content_encoding) && !is_ftp)
        return pipe_failure::final("the answer is compressed");
    const auto [part, size] = parse_content_range(head.content_range);
    if (part && part->length() != size && head.content_length.value_or(part->length()) == part->length())
        return pipe_failure::final("the answer gives a part as the whole file");
    return make_file_answer(head, head.content_length.value_or(0),
                            range(0, head.content_length.value_or(range::open)));
}

http_answer interpret_partial(const http_head& head, std::uint64_t position) {
    const auto [part, size] = parse_content_range(head.content_range);
    if (!size) return sizeless_answer();
    if (!part || part->pos() != position) return pipe_failure::final("the answer has another range");
    if (part->end() > *size) return pipe_failure::passing("the answer's range lies beyond its size");
    return make_file_answer(head, *size, part);
}

} // namespace

http_answer interpret_answer(const http_head& head, const plugin_support::url_record& url,
                             std::uint64_t position) {
    switch (head.status) {
    case ok: return interpret_whole(head, url.protocol() == plugin_support::protocol_ftp);
    case partial_content: return interpret_partial(head, position);
    case range_not_satisfiable:
        if (const auto size = parse_content_range(head.content_range).size)
            return make_file_answer(head, *size, std::nullopt);
        break;
    case moved_permanently:
    case found:
    case see_other:
    case temporary_redirect:
    case permanent_redirect:
        if (const auto target = resolve_location(url, head.location)) return redirect_answer{*target};
        return pipe_failure::final("the redirect names no valid URL");
    }
    return failure_of_status(head.status, "the server has refused");
}

pipe_failure failure_of_status(std::uint32_t status, std::string reason) {
    const bool is_passing = status == request_timeout || status == too_many_requests || status / 100 == 5;
    return {!is_passing, static_cast<std::int32_t>(status), std::move(reason)};
}

} // namespace ferrant
