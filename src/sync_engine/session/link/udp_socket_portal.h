#pragma once

#include "platform/net/socket.h"
#include "plugin_support/base/thread.h"
#include "sync_engine/session/link/p2p_traversal_config.h"

#include <deque>
#include <functional>
#include <memory>
#include <mutex>
#include <span>
#include <string>

namespace halvesta {

// A UDP socket with a thread that receives from it, and sends what it could not take at once. Datagrams are
// sent in order.
class udp_socket_portal final : private plugin_support::thread {
public:
    // Called on the portal's thread, and never after the portal's destruction.
    using receiver = std::function<void(platform::endpoint from, std::string_view datagram)>;

    // Binds the first free one of the ports, or else one that the system picks. Returns null on failure.
    static std::unique_ptr<udp_socket_portal> open(const p2p_traversal_config& config,
                                                   std::span<const std::uint16_t> ports, receiver on_packet);
    ~udp_socket_portal() override;

    // Sends the datagram, or queues it while the socket is full. Any other failure loses it.
    void send_to(platform::endpoint to, std::string datagram);

    std::uint16_t local_port() const; // 0 if it cannot be read

private:
    struct queued_datagram {
        platform::endpoint to;
        std::string bytes;
    };

    udp_socket_portal(const p2p_traversal_config& config, receiver on_packet);

    void run() override;
    // Each handles one batch, and returns true if there may be more to do.
    bool flush();
    bool receive();

    const p2p_traversal_config config_;
    const receiver on_packet_;
    const platform::unique_handle socket_ = platform::create_udp_socket();
    const platform::unique_handle network_event_ = platform::create_event(platform::reset::manual);
    std::string receive_buffer_;

    std::mutex queue_lock_;
    std::deque<queued_datagram> queue_;
};

} // namespace halvesta
