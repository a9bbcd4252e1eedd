#pragma once

#include "plugin_support/framework_client/asyn_io_handler.h"
#include "plugin_support/framework_client/socket_device.h"

namespace halvesta {

// Finds out whether a server accepts a direct connection. Frame thread only.
class connect_tester final : private plugin_support::asyn_io_handler {
public:
    enum class states { connecting = 0, connected = 2, failed = 3 }; // connecting also before the start

    ~connect_tester() override { reset(); }

    // Starts to connect, unless it is connected already.
    void start(std::string_view host, std::uint16_t port);
    // Closes the connection and forgets the result.
    void reset();

    states state() const { return state_; }

private:
    void on_io_complete(plugin_support::asyn_io_operation* operation) override;

    std::unique_ptr<plugin_support::asyn_socket_device> device_;
    states state_ = states::connecting;
};

} // namespace halvesta
