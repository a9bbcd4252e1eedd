#include "download/pipes/ftp/ftp_pipe.h"

#include "plugin_support/machine/address_text.h"

namespace ferrant {

using turn = ftp_dialogue::turn;

void ftp_pipe::connect() {
    const auto target = make_ftp_target(url());
    if (!target) return fail(pipe_failure::final("the URL is not valid for FTP"));
    dialogue_.emplace(*target);
    replies_ = {};
    connection_.emplace(make_route(target->is_tls ? encryption::on_request : encryption::none), nullptr,
                        static_cast<listener&>(*this));
}

void ftp_pipe::log_in() {
    if (dialogue_->next() == turn::idle)
        set_connected();
    else
        take_turn();
}

void ftp_pipe::ask(range wanted) {
    dialogue_->ask(wanted.pos());
}

void ftp_pipe::read_head() {
    if (dialogue_->answer())
        take_answer(*dialogue_->answer());
    else
        take_turn();
}

void ftp_pipe::take_turn() {
    switch (dialogue_->next()) {
    case turn::send_command:
        replies_ = {};
        connection_->send(dialogue_->command());
        return dialogue_->done();
    case turn::start_tls: connection_->start_tls(); return dialogue_->done();
    case turn::connect_data: connect_data(); return dialogue_->done();
    case turn::read_reply:
    case turn::transfer: return read_reply();
    // A server that has waited too long for a command, or remembers the TLS session no longer, says so only
    // now.
    case turn::give_up: return lose_connection(dialogue_->failure());
    case turn::idle: break;
    }
}

void ftp_pipe::read_reply() {
    const auto [consumed, reply] = replies_.read(connection_->input());
    connection_->consume(consumed);
    if (reply)
        dialogue_->on_reply(*reply);
    else if (replies_.is_broken())
        fail(pipe_failure::passing("the server's reply is broken"));
    else
        connection_->receive();
}

// A host may have several addresses, and only the one of the control connection waits for this one.
void ftp_pipe::connect_data() {
    const bool is_tls = connection_->route().tls != encryption::none;
    server_route route = make_route(is_tls ? encryption::from_the_start : encryption::none);
    route.port = dialogue_->data_port();
    if (const std::uint32_t address = connection_->server_ip())
        route.address = plugin_support::ip_to_string(address);
    data_.emplace(std::move(route), speed_limit(), static_cast<listener&>(*this), &*connection_);
    has_data_ = false;
}

std::string_view ftp_pipe::take_piece() {
    if (data_->is_busy()) return {};
    const std::string_view piece = data_->input();
    data_->consume(piece.size());
    if (!piece.empty() && !std::exchange(has_data_, true)) has_rested_ = false;
    return piece;
}

bool ftp_pipe::is_answer_complete() const {
    return data_->has_ended_cleanly() && dialogue_->next() == turn::idle;
}

bool ftp_pipe::receive_body() {
    if (data_->is_busy()) return false;
    if (!data_->ending()) return data_->receive(), true;
    if (data_->ending()->is_final) return fail(*data_->ending()), true;
    // The reply says more about the end than the end itself.
    if (connection_->is_busy()) return false;
    if (connection_->ending())
        lose_connection(*connection_->ending());
    else if (dialogue_->next() == turn::idle)
        lose_connection(*data_->ending());
    else
        take_turn();
    return true;
}

// What is left of a transfer ends with a reply, which the next request reads first.
bool ftp_pipe::release_answer(bool) {
    data_.reset();
    return connection_ && !connection_->ending() && dialogue_->next() != turn::give_up;
}

} // namespace ferrant
