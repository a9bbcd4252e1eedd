// The only file that includes Boost.Beast, whose headers are slow to compile.
#include "download/pipes/http/http_answer_reader.h"

#include <boost/beast/http/basic_parser.hpp>
#include <limits>
#include <utility>

namespace ferrant {

namespace http = boost::beast::http;
using boost::beast::error_code;
using text = boost::beast::string_view;

class http_answer_reader::parser final : public http::basic_parser<false> {
public:
    parser() {
        header_limit(max_head_size);
        body_limit(std::numeric_limits<std::uint64_t>::max());
    }

    // Consumes the head, a chunk's header or a piece of the body, and returns how many bytes that were.
    std::size_t feed(std::string_view input, error_code& error) {
        // Beast 1.81 fails an assertion when it has to look twice at the end of an empty body in chunks. No
        // end is shorter than this, so waiting for as much never waits in vain.
        if (is_in_chunk_header_ && input.size() < std::string_view("0\r\n\r\n").size()) {
            error = http::error::need_more;
            return 0;
        }
        const std::size_t consumed = put(boost::asio::const_buffer(input.data(), input.size()), error);
        is_in_chunk_header_ = has_head && error == http::error::need_more;
        return consumed;
    }

    http_head head;
    bool has_head = false;
    std::string_view piece; // of the body, from the last `feed`

private:
    std::string* place_of(http::field name) {
        switch (name) {
        case http::field::content_range: return &head.content_range;
        case http::field::content_type: return &head.content_type;
        case http::field::content_disposition: return &head.content_disposition;
        case http::field::last_modified: return &head.last_modified;
        case http::field::location: return &head.location;
        case http::field::content_encoding: return &head.content_encoding;
        case http::field::transfer_encoding: return &head.transfer_encoding;
        default: return nullptr;
        }
    }

    void on_response_impl(int status, text, int, error_code&) override {
        head.status = static_cast<std::uint32_t>(status);
    }
    void on_field_impl(http::field name, text, text value, error_code&) override {
        std::string* const place = has_head ? nullptr : place_of(name); // trailers do not count
        if (!place) return;
        const bool is_list = name == http::field::content_encoding || name == http::field::transfer_encoding;
        if (is_list && !place->empty())
            place->append(",").append(value.data(), value.size());
        else
            place->assign(value.data(), value.size());
    }
    void on_header_impl(error_code&) override { has_head = true; }
    std::size_t on_body_impl(text body, error_code&) override {
        piece = {body.data(), body.size()};
        return body.size();
    }
    std::size_t on_chunk_body_impl(std::uint64_t, text body, error_code& error) override {
        return on_body_impl(body, error);
    }

    void on_request_impl(http::verb, text, text, int, error_code&) override {}
    void on_body_init_impl(const boost::optional<std::uint64_t>&, error_code&) override {}
    void on_chunk_header_impl(std::uint64_t, text, error_code&) override {}
    void on_finish_impl(error_code&) override {}

    bool is_in_chunk_header_ = false;
};

http_answer_reader::http_answer_reader() : parser_(std::make_unique<parser>()) {}

http_answer_reader::~http_answer_reader() = default;

http_answer_reader::progress http_answer_reader::read(std::string_view input) {
    progress made;
    while (!is_broken_ && !parser_->is_done() && made.consumed < input.size()) {
        const bool had_head = parser_->has_head;
        const std::string_view rest = input.substr(made.consumed);
        error_code error;
        const std::size_t consumed = parser_->feed(rest, error);
        const bool needs_more = error == http::error::need_more;
        made.consumed += consumed;
        made.body = std::exchange(parser_->piece, {});
        overhead_ += consumed - made.body.size();
        is_broken_ =
            (error && !needs_more) || overhead_ + (needs_more ? rest.size() - consumed : 0) > max_head_size;
        if (is_broken_) parser_->has_head = had_head;
        if (is_broken_ || needs_more) break;

        const bool is_head_new = parser_->has_head && !had_head;
        if (is_head_new && parser_->head.status / 100 == 1) {
            parser_ = std::make_unique<parser>();
        } else if (is_head_new || !made.body.empty()) {
            if (const auto length = parser_->content_length(); length && is_head_new)
                parser_->head.content_length = *length;
            overhead_ = 0;
            break;
        }
    }
    return made;
}

void http_answer_reader::read_end() {
    if (is_broken_ || parser_->is_done()) return;
    error_code error;
    if (has_head()) parser_->put_eof(error);
    is_broken_ = !parser_->is_done();
}

bool http_answer_reader::has_head() const {
    return parser_->has_head;
}

const http_head& http_answer_reader::head() const {
    return parser_->head;
}

bool http_answer_reader::is_complete() const {
    return !is_broken_ && parser_->is_done();
}

bool http_answer_reader::is_broken() const {
    return is_broken_;
}

bool http_answer_reader::keeps_connection() const {
    return is_complete() && parser_->keep_alive();
}

} // namespace ferrant
