#include "download/pipes/http/http_pipe.h"

#include "download/pipes/http/http_request.h"

namespace ferrant {

bool http_pipe::step() {
    switch (phase_) {
    case phase::unconnected: return connect();
    case phase::connecting: return await_connection();
    case phase::idle: return ask();
    case phase::asking: return read_head();
    case phase::announced: return await_owner();
    case phase::reading: return read_body();
    case phase::finished: break;
    }
    return false;
}

void http_pipe::reset_protocol() {
    drop_answer(false);
    phase_ = phase::unconnected;
}

std::uint64_t http_pipe::body_position() const {
    return body_ && body_->length() != 0 ? body_->pos() : no_position;
}

bool http_pipe::connect() {
    url_ = resource().current_url();
    server_route route{.host = url_.host,
                       .port = static_cast<std::uint16_t>(url_.port),
                       .is_tls = url_.protocol() == plugin_support::protocol_https,
                       .proxy = proxy()};
    if (make_request(route, {})) { // what cannot be asked for needs no connection
        connection_.emplace(std::move(route), speed_limit(), static_cast<listener&>(*this));
        has_rested_ = false;
        phase_ = phase::connecting;
        report_connecting();
    }
    return true;
}

bool http_pipe::await_connection() {
    if (connection_->is_busy()) return false;
    if (connection_->ending()) return lose_connection(*connection_->ending());
    phase_ = phase::idle;
    report_connected();
    return true;
}

bool http_pipe::ask() {
    if (report_if_done()) return true;
    if (ranges().ranges().empty()) {
        has_rested_ = true;
        return false;
    }
    if (!connection_) return connect();
    const range wanted = ranges().ranges().front();
    if (const auto request = make_request(connection_->route(), wanted)) {
        answer_.emplace();
        requested_position_ = wanted.pos();
        connection_->send(*request);
        phase_ = phase::asking;
        report_request();
    }
    return true;
}

// Returns nothing, and the pipe has failed, if no request can be made.
std::optional<std::string> http_pipe::make_request(const server_route& route, range wanted) {
    auto request =
        make_range_request(resource(), url_, wanted, route.ends_at_proxy() ? &route.proxy : nullptr);
    if (!request) fail(pipe_failure::final("the URL or a field of the request is not valid for HTTP"));
    return request;
}

bool http_pipe::read_head() {
    if (connection_->is_busy()) return false;
    if (!connection_->input().empty()) has_rested_ = false;
    parse_input();
    if (answer_->has_head())
        take_answer(interpret_answer(answer_->head(), url_, requested_position_));
    else if (connection_->ending())
        lose_connection(*connection_->ending());
    else if (answer_->is_broken())
        fail(pipe_failure::passing("the answer's head is broken"));
    else
        connection_->receive();
    return true;
}

void http_pipe::take_answer(const http_answer& answer) {
    if (const auto* const failure = std::get_if<pipe_failure>(&answer)) return fail(*failure);
    if (const auto* const moved = std::get_if<redirect_answer>(&answer)) return redirect(moved->target);
    const auto& [file, body] = std::get<file_answer>(answer);
    body_ = body;
    phase_ = phase::announced;
    announce(file);
}

bool http_pipe::await_owner() {
    if (!may_read()) return false;
    if (body_) {
        phase_ = phase::reading;
    } else if (announced_size() != 0) {
        fail(pipe_failure::passing("the range lies beyond the file"));
    } else {
        drop_answer(false);
        phase_ = phase::finished;
        report_end_of_stream(0);
    }
    return true;
}

bool http_pipe::read_body() {
    if (piece_.empty() && !connection_->is_busy()) parse_input();
    if (body_->length() == 0 || (piece_.empty() && answer_->is_complete())) return end_body();
    if (report_if_done()) return true;
    if (ranges().ranges().empty()) {
        has_rested_ = true;
        return false;
    }
    const range wanted = ranges().ranges().front();
    if (wanted.pos() != body_->pos()) {
        drop_answer(false);
    } else if (!piece_.empty()) {
        if (!may_write()) return false;
        const std::string_view chunk = piece_.substr(0, std::min(wanted.length(), body_->length()));
        piece_.remove_prefix(chunk.size());
        body_ = range(body_->pos() + chunk.size(),
                      body_->length() == range::open ? range::open : body_->length() - chunk.size());
        deliver(chunk);
    } else if (connection_->is_busy()) {
        return false;
    } else if (connection_->ending()) {
        lose_connection(*connection_->ending());
    } else if (answer_->is_broken()) {
        fail(pipe_failure::passing("the answer's body is broken"));
    } else {
        connection_->receive();
    }
    return true;
}

void http_pipe::parse_input() {
    const auto [consumed, piece] = answer_->read(connection_->input());
    connection_->consume(consumed);
    piece_ = piece;
    if (piece_.empty() && connection_->has_ended_cleanly()) answer_->read_end();
}

// Goes on after the last byte that the head has promised, or that the body has brought.
bool http_pipe::end_body() {
    const range missing = *body_;
    if (missing.length() != 0 && missing.length() != range::open) {
        fail(pipe_failure::passing("the body is shorter than its range"));
        return true;
    }
    drop_answer(answer_->keeps_connection() && piece_.empty() && connection_->input().empty());
    if (announced_size() == 0) {
        phase_ = phase::finished;
        report_end_of_stream(missing.pos());
    }
    return true;
}

// A connection that the server closed while the pipe had no use for it is replaced without a failure.
bool http_pipe::lose_connection(const pipe_failure& failure) {
    if (has_rested_)
        drop_answer(false);
    else
        fail(failure);
    return true;
}

void http_pipe::drop_answer(bool keeps_connection) {
    answer_.reset();
    body_.reset();
    piece_ = {};
    if (!keeps_connection) connection_.reset();
    has_rested_ = true;
    phase_ = phase::idle;
    end_answer();
}

} // namespace ferrant
