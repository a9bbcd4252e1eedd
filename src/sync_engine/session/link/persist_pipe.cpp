#include "sync_engine/session/link/persist_pipe.h"

#include "platform/debug_text.h"
#include "platform/error.h"
#include "platform/threads/clock.h"
#include "plugin_support/host_access/setting.h"
#include "plugin_support/host_access/stat_data.h"
#include "plugin_support/machine/address_text.h"
#include "sync_engine/session/config/endpoints.h"
#include "sync_engine/session/link/link_datagrams.h"

#include <algorithm>

namespace halvesta {
namespace {

using plugin_support::module_setting;
using plugin_support::module_stat_data;

enum timer : std::uint32_t { timer_keep_alive = 502, timer_silence = 503, timer_resolve = 504 };
constexpr std::uint32_t keep_alive_period = 45'000;
constexpr std::uint32_t silence_check_period = 5'000;
constexpr std::uint32_t resolve_delay = 5'000;
constexpr std::uint32_t max_silence = 140'000;

constexpr std::uint32_t message_datagram = 160; // object: a received_datagram
constexpr int notice_answers = 3;               // in case some are lost

constexpr std::int32_t default_local_port = 7077;
constexpr std::uint32_t local_port_count = 11;
constexpr std::uint32_t bind_attempts = 10;

std::vector<std::uint16_t> configured_ports() {
    const std::uint16_t port = ping_server_address().port;
    return {port, static_cast<std::uint16_t>(port + 1)};
}

struct received_datagram {
    platform::endpoint sender;
    server_datagram content;
};

std::unique_ptr<received_datagram> take_datagram(std::intptr_t object) {
    return std::unique_ptr<received_datagram>(reinterpret_cast<received_datagram*>(object));
}

} // namespace

persist_pipe::persist_pipe(std::function<void()> on_update)
    : on_update_(std::move(on_update)),
      scramble_type_(module_setting.get_int("halvesta", "udp_ob_version", 1)),
      dns_handler_(ping_server_address().host, [this](auto address) { on_resolved(address); }),
      server_ports_(configured_ports()) {
    open_portal();
}

persist_pipe::~persist_pipe() {
    portal_.reset(); // its thread posts the messages
    close();
}

void persist_pipe::on_login(std::string session_id, std::uint64_t user_id) {
    session_id_ = std::move(session_id);
    user_id_ = user_id;
    if (std::exchange(active_, true) && server_address_) {
        send_logout();
        last_activity_ = platform::tick();
        send_keep_alive();
    }
    dns_handler_.start(); // the server may have moved
}

void persist_pipe::on_shutdown() {
    kill_timers();
    dns_handler_.cancel();
    send_logout();
    server_address_.reset();
    last_notice_number_ = 0; // the next account counts for itself
    active_ = false;
}

void persist_pipe::report_statistics(plugin_support::zu_data& record) const {
    record.set_name("st_udp_ping");
    record.set_value("userid", user_id_);
    record.set_value("ping", counters_.ping);
    record.set_value("ping_resp", counters_.ping_resp);
    record.set_value("notify_update", counters_.notify_update);
    record.set_value("ping_fatal", counters_.ping_fatal);
}

// The sequence goes on with each socket, so that a new one leaves a port that a router has stopped serving.
void persist_pipe::open_portal() {
    portal_.reset();
    const auto base =
        static_cast<std::uint16_t>(module_stat_data.get_int("halvesta", "udp_bind_port", default_local_port));
    std::vector<std::uint16_t> ports;
    for (std::uint32_t attempt = 0; attempt < bind_attempts; ++attempt) {
        const std::uint32_t port = base + (bind_counter_ + attempt) % local_port_count;
        if (port >= UINT16_MAX) break;
        ports.push_back(static_cast<std::uint16_t>(port));
    }
    portal_ = udp_socket_portal::open(config_, ports, std::bind_front(&persist_pipe::on_packet, this));
    if (!portal_)
        platform::write_debug_text("no socket for update notices: error " +
                                   std::to_string(platform::last_error()));
    const auto bound = std::ranges::find(ports, portal_ ? portal_->local_port() : 0);
    bind_counter_ += static_cast<std::uint32_t>(bound - ports.begin()) + 1;
}

void persist_pipe::on_packet(platform::endpoint from, std::string_view datagram) {
    auto decoded = decode_datagram(datagram);
    if (!decoded) return;
    auto object = std::make_unique<received_datagram>(from, std::move(*decoded));
    if (succeeded(post_message(message_datagram, std::intptr_t(object.get()), 0))) object.release();
}

void persist_pipe::on_message(std::uint32_t, std::intptr_t object, std::intptr_t) {
    const auto datagram = take_datagram(object);
    if (!server_address_) return;
    if (const auto* answer = std::get_if<cmd_halvesta_keep_alive_resp>(&datagram->content))
        on_answer(*answer, datagram->sender);
    else
        on_notice(std::get<cmd_halvesta_svr_notify_update>(datagram->content));
}

void persist_pipe::on_message_canceled(std::uint32_t, std::intptr_t object, std::intptr_t) {
    take_datagram(object);
}

void persist_pipe::on_timeout(std::uint32_t timer_id) {
    switch (timer_id) {
    case timer_keep_alive: return send_keep_alive();
    case timer_silence: return check_silence();
    case timer_resolve: return dns_handler_.start();
    }
}

void persist_pipe::on_resolved(std::optional<std::uint32_t> address) {
    if (!address) {
        restart_timer(timer_resolve, resolve_delay, false);
        return;
    }
    if (std::exchange(server_address_, address) != address) server_ports_ = configured_ports();
    last_activity_ = platform::tick();
    send_keep_alive();
    restart_timer(timer_silence, silence_check_period, true);
    restart_timer(timer_keep_alive, keep_alive_period, true);
}

// A redirection is followed by a keep-alive, which gives away the session id, so it counts only if it answers
// the last keep-alive, from where that went. The server repeats a late or lost one after the next keep-alive.
void persist_pipe::on_answer(const cmd_halvesta_keep_alive_resp& answer, platform::endpoint sender) {
    const bool redirects = answer.change == 1;
    if (redirects && (sender != server() || answer.sequence() != last_keep_alive_)) return;

    last_activity_ = platform::tick();
    ++counters_.ping_resp;
    if (const std::uint16_t port = portal_ ? portal_->local_port() : 0)
        module_stat_data.set_int64("halvesta", "udp_bind_port", port);

    if (!redirects) return;
    server_address_ = plugin_support::string_to_ipv4(answer.server_address);
    server_ports_ = answer.ports.empty() ? configured_ports() : answer.ports;
    send_keep_alive();
}

void persist_pipe::on_notice(const update_notice& notice) {
    last_activity_ = platform::tick();
    if (std::exchange(last_notice_number_, notice.number) == notice.number) return;
    ++counters_.notify_update;
    for (int answer = 0; answer < notice_answers; ++answer) send_notice_answer(notice.number);
    on_update_();
}

void persist_pipe::check_silence() {
    if (platform::tick() - last_activity_ <= max_silence) return;
    std::ranges::rotate(server_ports_, server_ports_.begin() + 1);
    last_activity_ = platform::tick();
    if (std::exchange(was_silent_, !was_silent_)) {
        ++counters_.ping_fatal;
        open_portal();
        dns_handler_.start();
    }
    send_keep_alive();
}

void persist_pipe::send_keep_alive() {
    cmd_halvesta_keep_alive command;
    command.session_id = session_id_;
    last_keep_alive_ = command.sequence();
    ++counters_.ping;
    send(command);
}

void persist_pipe::send_logout() {
    cmd_halvesta_logout_ping_svr command;
    command.session_id = session_id_;
    send(command);
}

void persist_pipe::send_notice_answer(std::uint32_t number) {
    cmd_halvesta_svr_notify_update_resp command;
    command.number = number;
    command.session_id = session_id_;
    send(command);
}

void persist_pipe::send(const cmd& command) {
    if (!portal_ || !server_address_) return;
    if (auto datagram = encode_datagram(command, scramble_type_))
        portal_->send_to(server(), std::move(*datagram));
}

} // namespace halvesta
