#include "framework/proxy/socks_wrapper.h"

#include "platform/debug_text.h"

#include <algorithm>

namespace framework {
namespace {

constexpr std::uint32_t buffer_size = 1024; // the longest message, a login, has 513 bytes

std::string with_error(const std::string& text, std::int64_t error) {
    return text + ": error " + std::to_string(error);
}

} // namespace

socks_wrapper::socks_wrapper(asyn_io_manager& manager, asyn_socket_device& device,
                             socks_negotiation negotiation, std::int32_t priority,
                             success_callback on_success)
    : compound_request(manager, buffer_size, layer_aborted), device_(device),
      negotiation_(std::move(negotiation)), priority_(priority), on_success_(std::move(on_success)) {}

void socks_wrapper::start_first_step() {
    if (!negotiation_.has_output()) return start_next_step();
    if (device_.connect(negotiation_.proxy().host, negotiation_.proxy().port, record_, priority_)) return;
    const std::uint32_t error = platform::last_error();
    fail(static_cast<std::int32_t>(error), with_error("no socket", error));
}

void socks_wrapper::on_step_complete() {
    const std::int32_t error = record_.result_error();
    if (step_ == step::receive) {
        if (error != 0) return fail(platform::socket_shut_down, with_error("no reply", error));
        if (record_.bytes == 0) return fail(platform::socket_shut_down, "connection closed");
        negotiation_.feed({record_.buffer(), record_.bytes});
    } else if (error != 0) {
        return fail(error, with_error(step_ == step::connect ? "cannot connect" : "cannot send", error));
    }

    if (!negotiation_.has_ended()) return start_next_step();
    if (negotiation_.error() != 0) return fail(negotiation_.error(), negotiation_.failure());
    if (on_success_) on_success_(negotiation_.bound_address());
    finish(0);
}

// A send completes only when all of the message is taken, so there is never a rest to send.
void socks_wrapper::start_next_step() {
    const std::string message = negotiation_.take_output();
    std::ranges::copy(message, record_.buffer());
    step_ = message.empty() ? step::receive : step::send;
    const bool started = step_ == step::send ? device_.write(record_, message.size(), 0)
                                             : device_.read(record_, negotiation_.bytes_wanted(), 0);
    if (!started) fail(layer_connection_ended, with_error("cannot use the socket", platform::last_error()));
}

void socks_wrapper::fail(std::int32_t error, const std::string& reason) {
    const plugin_support::proxy_info& proxy = negotiation_.proxy();
    platform::write_debug_text("SOCKS5 proxy " + proxy.host + ':' + std::to_string(proxy.port) + ": " +
                               reason);
    finish(error);
}

} // namespace framework
