#include "sync_engine/session/handlers/connect_tester.h"

#include "plugin_support/transport/request_transport.h"

namespace halvesta {

void connect_tester::start(std::string_view host, std::uint16_t port) {
    if (state_ == states::connected) return;
    reset();
    device_ = std::make_unique<plugin_support::asyn_socket_device_imp>();
    plugin_support::asyn_io_operation* const operation = create_operation(0);
    if (!operation ||
        failed(device_->connect(host, port, *operation, plugin_support::request_transport::connect_priority)))
        state_ = states::failed;
}

void connect_tester::reset() {
    delete_all_operations();
    device_ = nullptr;
    state_ = states::connecting;
}

void connect_tester::on_io_complete(plugin_support::asyn_io_operation* operation) {
    state_ = operation->io_result().error == 0 ? states::connected : states::failed;
}

} // namespace halvesta
