/*
 * Moves a pipe through its phases one step at a time: connect, log in, ask for the first assigned
 * range, read the head, wait for the owner, pass on the body. A step returns true to be followed
 * by another at once, and false to wait for the connection, the owner, the output or new ranges.
 * The protocol functions do the talking, while body_ tracks the position in the file. piece_
 * points into a connection's memory, so it must be used up or cleared before that memory goes.
 */
#include "download/pipes/request_pipe.h"

#include "plugin_support/base/assertion.h"

namespace ferrant {
namespace {

constexpr int tries_for_a_range = 5;

} // namespace

request_pipe::request_pipe(com_ptr<server_resource> resource)
    : server_pipe(std::move(resource)), is_ftp_(server_pipe::resource().needs_ftp_pipe()) {}

bool request_pipe::step() {
    switch (phase_) {
    case phase::unconnected: return open_connection(), true;
    case phase::connecting:
    case phase::asking:
        if (connection_->is_busy()) return false;
        // Checked before the protocol gets its turn, so log_in and read_head begin with a
        // connection that is neither busy nor ended.
        if (connection_->ending())
            lose_connection(*connection_->ending());
        else if (phase_ == phase::connecting)
            log_in();
        else
            read_head();
        return true;
    case phase::idle: return start_request();
    case phase::announced: return await_owner();
    case phase::reading: return read_body();
    case phase::finished: break;
    }
    return false;
}

void request_pipe::reset_protocol() {
    drop_connection();
    phase_ = phase::unconnected;
}

std::uint64_t request_pipe::body_position() const {
    return body_ && body_->length() != 0 ? body_->pos() : no_position;
}

server_route request_pipe::make_route(encryption tls) const {
    return {.host = url_.host,
            .port = static_cast<std::uint16_t>(url_.port),
            .tls = tls,
            .proxy = proxy(),
            .address = {}};
}

void request_pipe::open_connection() {
    // A redirect may have changed the protocol since this pipe was made, and then a pipe of the
    // other kind has to take over.
    if (resource().needs_ftp_pipe() != is_ftp_) return leave_to_another();
    url_ = resource().current_url();
    connect();
    if (!connection_) return;
    has_rested_ = false;
    phase_ = phase::connecting;
    report_connecting();
}

void request_pipe::set_connected() {
    debug_assert(phase_ == phase::connecting);
    phase_ = phase::idle;
    report_connected(connection_->server_ip());
}

bool request_pipe::start_request() {
    debug_assert(!body_ && piece_.empty());
    if (report_if_done()) return true;
    if (ranges().ranges().empty()) {
        // Without work, the loss of the connection is no failure: lose_connection then just drops
        // it.
        has_rested_ = true;
        return false;
    }
    if (!connection_) return open_connection(), true;
    if (connection_->is_busy()) return false;
    phase_ = phase::asking;
    ask(ranges().ranges().front());
    report_request();
    return true;
}

bool request_pipe::ignores_range(const file_answer& answer) const {
    return !answer.file.has_ranges && resource().is_valid() && resource().supports_ranges();
}

// Some servers behind a URL may ignore ranges while others serve them. The whole file is taken only once no
// other seems to be left, because it brings again what is here already.
void request_pipe::take_answer(const file_answer& answer) {
    debug_assert(phase_ == phase::asking);
    if (ignores_range(answer)) {
        if (is_one_of_several())
            return fail(pipe_failure::final("the server sends the whole file for a range"));
        // The first four whole-file answers in a row each cost the connection, and the pipe asks
        // again on a new one. The fifth is taken.
        if (++ignored_ranges_ < tries_for_a_range) return drop_connection();
    }
    ignored_ranges_ = 0;
    body_ = answer.body;
    phase_ = phase::announced;
    announce(answer.file);
}

bool request_pipe::await_owner() {
    if (!may_read()) return false;
    if (body_) {
        phase_ = phase::reading;
    } else if (announced_size() != 0) {
        // An answer without a body but with a size means that nothing lies at the position asked
        // for.
        fail(pipe_failure::passing("the range lies beyond the file"));
    } else {
        drop_answer();
        phase_ = phase::finished;
        report_end_of_stream(0);
    }
    return true;
}

bool request_pipe::read_body() {
    if (piece_.empty()) piece_ = take_piece();
    // Comes before the check for work, so that a finished answer frees its connection even if
    // nothing is left to fetch.
    if (body_->length() == 0 || (piece_.empty() && is_answer_complete())) return end_body(), true;
    if (report_if_done()) return true;
    if (ranges().ranges().empty()) {
        has_rested_ = true;
        return false;
    }
    const range wanted = ranges().ranges().front();
    // The assignment goes on elsewhere, so the rest of this body is useless. The next step asks
    // for the new position.
    if (wanted.pos() != body_->pos())
        drop_answer();
    else if (piece_.empty())
        return receive_body();
    else if (!may_write())
        return false;
    else
        pass_on(wanted);
    return true;
}

void request_pipe::pass_on(range wanted) {
    // With 300 bytes here, 100 wanted and 1000 promised, 100 are delivered, 200 stay in piece_ and
    // body_ keeps 900.
    const std::string_view chunk = piece_.substr(0, std::min(wanted.length(), body_->length()));
    piece_.remove_prefix(chunk.size());
    // Moved on before the delivery, which checks body_position against the end of the chunk.
    body_ = range(body_->pos() + chunk.size(),
                  body_->length() == range::open ? range::open : body_->length() - chunk.size());
    deliver(chunk);
}

// Goes on after the last byte that the answer has promised, or that the body has brought.
void request_pipe::end_body() {
    const range missing = *body_;
    if (missing.length() != 0 && missing.length() != range::open)
        return fail(pipe_failure::passing("the body is shorter than its range"));
    drop_answer();
    // With a known size the pipe is idle again and can ask for its next range. Otherwise the end
    // of the body is the end of the file, and its position is the size.
    if (announced_size() != 0) return;
    phase_ = phase::finished;
    report_end_of_stream(missing.pos());
}

void request_pipe::lose_connection(const pipe_failure& failure) {
    if (has_rested_)
        drop_connection();
    else
        fail(failure);
}

void request_pipe::drop_answer() {
    // Destroying the connection leaves piece_ dangling until it is cleared below.
    if (!release_answer(piece_.empty())) connection_.reset();
    body_.reset();
    piece_ = {};
    has_rested_ = true;
    phase_ = phase::idle;
    end_answer();
}

void request_pipe::drop_connection() {
    drop_answer();
    connection_.reset();
}

} // namespace ferrant
