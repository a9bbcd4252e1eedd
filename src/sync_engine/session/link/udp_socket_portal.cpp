#include "sync_engine/session/link/udp_socket_portal.h"

#include "platform/error.h"

#include <algorithm>

namespace halvesta {
namespace {

constexpr std::uint64_t max_datagram = 65536;

// Returns true if the datagram has to be sent again once the socket is writable.
bool would_block(platform::handle socket, platform::endpoint to, std::string_view datagram) {
    return !platform::send_datagram(socket, datagram.data(), datagram.size(), to) &&
           platform::last_error() == platform::socket_would_block;
}

} // namespace

udp_socket_portal::udp_socket_portal(const p2p_traversal_config& config, receiver on_packet)
    : config_(config), on_packet_(std::move(on_packet)),
      receive_buffer_(std::min(std::uint64_t{8} * config.packet_length, max_datagram), '\0') {}

std::unique_ptr<udp_socket_portal> udp_socket_portal::open(const p2p_traversal_config& config,
                                                           std::span<const std::uint16_t> ports,
                                                           receiver on_packet) {
    std::unique_ptr<udp_socket_portal> portal(new udp_socket_portal(config, std::move(on_packet)));
    const platform::handle socket = portal->socket_.get();
    const auto bind = [&](std::uint16_t port) { return platform::bind(socket, {.port = port}); };
    const bool running = platform::set_receive_buffer(socket, config.socket_buffer) &&
                         platform::set_send_buffer(socket, config.socket_buffer) &&
                         (std::ranges::any_of(ports, bind) || bind(0)) &&
                         platform::bind_event(socket, portal->network_event_.get(),
                                              platform::socket_readable | platform::socket_writable) &&
                         portal->start();
    return running ? std::move(portal) : nullptr;
}

udp_socket_portal::~udp_socket_portal() {
    if (!is_finished()) stop_and_wait();
}

void udp_socket_portal::send_to(platform::endpoint to, std::string datagram) {
    const std::lock_guard guard(queue_lock_);
    if (!queue_.empty() || would_block(socket_.get(), to, datagram))
        queue_.push_back({to, std::move(datagram)});
}

std::uint16_t udp_socket_portal::local_port() const {
    return platform::local_endpoint(socket_.get()).value_or(platform::endpoint()).port;
}

void udp_socket_portal::run() {
    const platform::handle events[] = {stop_event(), network_event_.get()};
    for (bool more = false;;) {
        // Between batches it only looks for a stop, which a flood of datagrams must not hold up.
        const auto [status, index] = platform::wait_any(events, more ? 0 : platform::infinite);
        if (status == platform::wait_status::failed) return;
        if (status == platform::wait_status::signalled && events[index] == stop_event()) return;
        platform::read_activities(socket_.get()); // resets the event
        more = flush();
        more |= receive();
    }
}

bool udp_socket_portal::flush() {
    const std::lock_guard guard(queue_lock_);
    for (std::uint32_t sent = 0; sent < config_.send_batch && !queue_.empty(); ++sent) {
        if (would_block(socket_.get(), queue_.front().to, queue_.front().bytes)) return false;
        queue_.pop_front();
    }
    return !queue_.empty();
}

bool udp_socket_portal::receive() {
    for (std::uint32_t received = 0; received < config_.receive_batch; ++received) {
        platform::endpoint from;
        const auto length =
            platform::receive_datagram(socket_.get(), receive_buffer_.data(), receive_buffer_.size(), from);
        if (!length) return false; // the event is set again if anything is left
        on_packet_(from, std::string_view(receive_buffer_).substr(0, *length));
    }
    return true;
}

} // namespace halvesta
