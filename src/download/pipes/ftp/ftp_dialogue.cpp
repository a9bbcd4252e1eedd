#include "download/pipes/ftp/ftp_dialogue.h"

#include "plugin_support/base/assertion.h"

#include <charconv>

namespace ferrant {
namespace {

enum reply_code : std::uint32_t {
    file_size = 213,
    entering_passive = 227,
    entering_extended_passive = 229,
    closing_data = 226,
    file_action_done = 250,
    closing_control = 421,
};

// Removes a number from the start of the text. Returns nothing if there is none, or if it is above the limit.
std::optional<std::uint64_t> take_number(std::string_view& text, std::uint64_t limit) {
    std::uint64_t number = 0;
    const auto [end, error] = std::from_chars(text.begin(), text.end(), number);
    if (error != std::errc() || number > limit) return std::nullopt;
    text.remove_prefix(end - text.begin());
    return number;
}

// Reads "(|||port|)", where another character may stand for the bars.
std::optional<std::uint16_t> parse_extended_port(std::string_view text) {
    text.remove_prefix(std::min(text.find('('), text.size()));
    if (text.size() < 4 || text[1] != text[2] || text[1] != text[3]) return std::nullopt;
    const char bar = text[1];
    text.remove_prefix(4);
    const auto port = take_number(text, UINT16_MAX);
    return text.starts_with(bar) ? port : std::nullopt;
}

// Reads "1,2,3,4,high,low", with or without parentheses. The address does not matter: the data connection
// goes where the control connection went.
std::optional<std::uint16_t> parse_port(std::string_view text) {
    text.remove_prefix(std::min(text.find_first_of("0123456789"), text.size()));
    std::uint16_t port = 0;
    for (int field = 0; field < 6; ++field) {
        if (field != 0 && !text.starts_with(',')) return std::nullopt;
        if (field != 0) text.remove_prefix(1);
        const auto number = take_number(text, UINT8_MAX);
        if (!number) return std::nullopt;
        port = static_cast<std::uint16_t>(port << 8 | *number);
    }
    return port;
}

} // namespace

void ftp_dialogue::done() {
    debug_assert(next_ == turn::send_command || next_ == turn::start_tls || next_ == turn::connect_data);
    next_ = next_ == turn::send_command ? turn::read_reply : turn::send_command;
}

void ftp_dialogue::ask(std::uint64_t position) {
    vorhelm_assert(next_ == turn::idle || next_ == turn::transfer);
    position_ = position;
    file_ = {};
    answer_.reset();
    if (next_ == turn::idle) return say(topic::size, "SIZE " + target_.path);
    topic_ = topic::abandoned;
    next_ = turn::read_reply;
}

void ftp_dialogue::on_reply(const ftp_reply& reply) {
    debug_assert(next_ == turn::read_reply || next_ == turn::transfer);
    if (reply.kind() == 1 && topic_ != topic::retr) return; // another will follow
    if (!is_expected(reply)) return fail(reply);
    switch (topic_) {
    case topic::greeting: return target_.is_tls ? say(topic::auth, "AUTH TLS") : log_in();
    case topic::auth: return log_in(turn::start_tls);
    case topic::user:
        if (reply.kind() == 3) return say(topic::pass, "PASS " + target_.password);
        [[fallthrough]];
    case topic::pass: return target_.is_tls ? say(topic::pbsz, "PBSZ 0") : say(topic::type, "TYPE I");
    case topic::pbsz: return say(topic::prot, "PROT P");
    case topic::prot: return say(topic::type, "TYPE I");
    case topic::abandoned: return say(topic::size, "SIZE " + target_.path);
    case topic::size: return on_size(reply);
    case topic::epsv:
        if (reply.kind() == 2) return on_port(reply, parse_extended_port(reply.text));
        has_epsv_ = false;
        return enter_passive_mode();
    case topic::pasv: return on_port(reply, parse_port(reply.text));
    case topic::rest:
        file_.has_ranges = reply.kind() == 3;
        if (!file_.has_ranges) position_ = 0;
        return say(topic::retr, "RETR " + target_.path);
    case topic::retr:
        answer_ = {file_, range(position_, file_.size != 0 ? file_.size - position_ : range::open)};
        topic_ = topic::end;
        next_ = turn::transfer;
        return;
    case topic::type:
    case topic::end: next_ = turn::idle;
    }
}

// Returns true if the dialogue can go on after the reply. A server need not know SIZE, EPSV and REST.
bool ftp_dialogue::is_expected(const ftp_reply& reply) const {
    const std::uint32_t kind = reply.kind();
    switch (topic_) {
    case topic::user: return kind == 2 || kind == 3;
    case topic::size: return reply.code == file_size || kind == 5;
    case topic::epsv: return reply.code == entering_extended_passive || kind == 5;
    case topic::pasv: return reply.code == entering_passive;
    case topic::rest: return kind == 3 || kind == 5;
    case topic::retr: return kind == 1;
    case topic::end: return reply.code == closing_data || reply.code == file_action_done;
    case topic::abandoned: return reply.code != closing_control;
    default: return kind == 2;
    }
}

void ftp_dialogue::say(topic what, std::string command, turn before) {
    topic_ = what;
    command_ = std::move(command) + "\r\n";
    next_ = before;
}

void ftp_dialogue::log_in(turn before) {
    debug_assert(!target_.is_tls || before == turn::start_tls);
    say(topic::user, "USER " + target_.user, before);
}

void ftp_dialogue::enter_passive_mode() {
    if (has_epsv_)
        say(topic::epsv, "EPSV");
    else
        say(topic::pasv, "PASV");
}

// A size of 0 counts as unknown: some servers say it of files that they make on request.
void ftp_dialogue::on_size(const ftp_reply& reply) {
    if (reply.kind() == 2) {
        std::string_view text = reply.text;
        const auto size = take_number(text, file_description::max_size);
        if (!size) return fail(reply);
        file_.size = *size;
    }
    if (file_.size == 0 || position_ < file_.size) return enter_passive_mode();
    file_.has_ranges = true;
    answer_ = {file_, std::nullopt};
    next_ = turn::idle;
}

void ftp_dialogue::on_port(const ftp_reply& reply, std::optional<std::uint16_t> port) {
    if (port.value_or(0) == 0) return fail(reply);
    data_port_ = *port;
    if (file_.size != 0) return say(topic::rest, "REST " + std::to_string(position_), turn::connect_data);
    position_ = 0;
    say(topic::retr, "RETR " + target_.path, turn::connect_data);
}

// A reply that is no refusal is out of step or damaged, which another connection may mend. But no connection
// will have an answer to a further question of the login.
void ftp_dialogue::fail(const ftp_reply& reply) {
    const bool is_final = reply.kind() == 5 || reply.kind() == 3;
    const std::string verb = topic_ == topic::greeting ? "the connection" : command_.substr(0, 4);
    failure_ = {is_final, static_cast<std::int32_t>(reply.code),
                (reply.kind() >= 4 ? "the server has refused " : "the server has misunderstood ") + verb};
    next_ = turn::give_up;
}

} // namespace ferrant
