#include "download/pipes/http/http_pipe.h"

#include "download/pipes/http/http_request.h"

namespace ferrant {

void http_pipe::connect() {
    server_route route = make_route(
        url().protocol() == plugin_support::protocol_https ? encryption::from_the_start : encryption::none);
    if (make_request(route, {}))
        connection_.emplace(std::move(route), speed_limit(), static_cast<listener&>(*this));
}

void http_pipe::ask(range wanted) {
    const auto request = make_request(connection_->route(), wanted);
    if (!request) return;
    answer_.emplace();
    requested_position_ = wanted.pos();
    has_requested_range_ = resource().options.has_range;
    connection_->send(*request);
}

// Returns nothing, and the pipe has failed, if no request can be made.
std::optional<std::string> http_pipe::make_request(const server_route& route, range wanted) {
    auto request =
        make_range_request(resource(), url(), wanted, route.ends_at_proxy() ? &route.proxy : nullptr);
    if (!request) fail(pipe_failure::final("the URL or a field of the request is not valid for HTTP"));
    return request;
}

void http_pipe::read_head() {
    if (!connection_->input().empty()) has_rested_ = false;
    connection_->consume(answer_->read(connection_->input()).consumed);
    if (!answer_->has_head()) return receive("the answer's head is broken");
    const http_answer answer = interpret_answer(answer_->head(), url(), requested_position_);
    if (const auto* const failure = std::get_if<pipe_failure>(&answer)) return fail(*failure);
    if (const auto* const moved = std::get_if<redirect_answer>(&answer)) return redirect(moved->target);
    if (std::holds_alternative<sizeless_answer>(answer)) return ask_for_whole_file();
    take_answer(std::get<file_answer>(answer));
}

// Nobody can tell where the file ends from parts that name no size.
void http_pipe::ask_for_whole_file() {
    if (!has_requested_range_) return fail(pipe_failure::final("the partial answer names no size"));
    resource().options.has_range = false;
    drop_connection();
}

std::string_view http_pipe::take_piece() {
    if (connection_->is_busy()) return {};
    const auto [consumed, piece] = answer_->read(connection_->input());
    connection_->consume(consumed);
    if (piece.empty() && connection_->has_ended_cleanly()) answer_->read_end();
    return piece;
}

bool http_pipe::receive_body() {
    if (connection_->is_busy()) return false;
    receive("the answer's body is broken");
    return true;
}

void http_pipe::receive(const char* damage) {
    if (connection_->ending())
        lose_connection(*connection_->ending());
    else if (answer_->is_broken())
        fail(pipe_failure::passing(damage));
    else
        connection_->receive();
}

bool http_pipe::release_answer(bool is_read) {
    const bool keeps_connection =
        answer_ && answer_->keeps_connection() && is_read && connection_->input().empty();
    answer_.reset();
    return keeps_connection;
}

} // namespace ferrant
