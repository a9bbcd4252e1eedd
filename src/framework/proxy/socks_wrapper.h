#pragma once

#include "framework/devices/socket_device.h"
#include "framework/proxy/compound_request.h"
#include "framework/proxy/socks_negotiation.h"

#include <functional>

namespace framework {

// Runs one SOCKS5 negotiation over a TCP device and completes a record with its result: 0, a layer_error, the
// error of the connect or of a send, or socket_shut_down if the proxy hangs up or stays silent. The reason of
// a failure goes to the debug log. Afterwards the device is its owner's again.
class socks_wrapper final : public compound_request {
public:
    // Called on the frame thread before the client's record completes with 0.
    using success_callback = std::function<void(const socks_address& bound_address)>;

    // A negotiation that starts with a greeting connects the device first, with this priority.
    socks_wrapper(asyn_io_manager& manager, asyn_socket_device& device, socks_negotiation negotiation,
                  std::int32_t priority = 0, success_callback on_success = {});

private:
    enum class step { connect, send, receive };

    void start_first_step() override;
    void on_step_complete() override;
    void start_next_step();
    void fail(std::int32_t error, const std::string& reason);

    asyn_socket_device& device_;
    socks_negotiation negotiation_;
    const std::int32_t priority_;
    const success_callback on_success_;
    step step_ = step::connect;
};

} // namespace framework
