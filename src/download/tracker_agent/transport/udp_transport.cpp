/*
 * Runs one UDP exchange per command: send encodes the command into a datagram, looks up the
 * server's name if its address is not known yet, and transmits. From then on a timer and the
 * completions that on_io_complete sorts out drive the exchange, whose state lives in exchange_.
 * Each outcome goes through end_exchange before the client hears of it, so the client may send
 * again or destroy the transport from its callback.
 */
#include "download/tracker_agent/transport/udp_transport.h"

#include "download/tracker_agent/commands/pseed_command.h"
#include "platform/error.h"
#include "plugin_support/base/assertion.h"
#include "plugin_support/base/exceptions.h"
#include "plugin_support/com/module_frame.h"
#include "plugin_support/host_access/setting.h"
#include "plugin_support/machine/address_text.h"
#include "plugin_support/transport/no_server.h"

#include <random>

namespace corvale {
namespace {

using plugin_support::io_exception;
using plugin_support::module_setting;

constexpr std::uint32_t reply_timer = 0;

// The list must not be empty, or size() - 1 would wrap around; on_resolved checks this first.
std::string pick_one(const std::vector<std::string>& addresses) {
    std::random_device source;
    return addresses[std::uniform_int_distribution<std::size_t>(0, addresses.size() - 1)(source)];
}

} // namespace

// server_ is declared before address_, so its host can be read here. A host that is a name gives
// INADDR_NONE, which makes the first send look it up.
cmd_udp_handler::cmd_udp_handler(server_address server, client& client)
    : server_(std::move(server)), client_(client), address_(plugin_support::string_to_ipv4(server_.host)) {
    open_socket();
}

void cmd_udp_handler::open_socket() {
    com_ptr<IAsynUdpSocket> opened;
    if (failed(plugin_support::module_frame->CreateUdpSocket(opened.out())) || failed(opened->Bind(0)))
        throw plugin_support::socket_exception("port error", -1);
    // Stored once it is bound, so after a failure socket_ stays null and the next send tries
    // again.
    socket_ = std::move(opened);
}

void cmd_udp_handler::send(const plugin_support::cmd& command) {
    debug_assert(!exchange_);
    debug_assert(dynamic_cast<const pseed_command*>(&command));
    try {
        // end_exchange has closed the socket of the command before; the first command finds the
        // one from the constructor.
        if (!socket_) open_socket();
        prepare(command);
    } catch (const std::exception& failure) {
        return fail(failure.what());
    }
    // address_ outlives the exchange, so a name that was resolved once is not looked up for later
    // commands.
    address_ == INADDR_NONE ? resolve() : transmit();
}

void cmd_udp_handler::prepare(const plugin_support::cmd& command) {
    if (command.encoded_length() > max_datagram_length)
        throw io_exception(
            "command [" + command.name() + "] encode length [" + std::to_string(command.encoded_length()) +
            "] is greater than udp packet max length [" + std::to_string(max_datagram_length) + "].");
    // The length check comes before this, so a command that is too long leaves no exchange behind.
    exchange_.emplace();
    exchange_->sending = create_operation(max_datagram_length);
    if (!exchange_->sending) throw io_exception("new asyn_io_operation failed.");
    exchange_->length =
        static_cast<std::uint32_t>(command.encode(exchange_->sending->buffer(), max_datagram_length));
    exchange_->sequence = static_cast<const pseed_command&>(command).sequence();
    exchange_->response = command.create_response();
    exchange_->sends_left = module_setting.get_int("hub", "udp_retry_times", 3);
}

void cmd_udp_handler::resolve() {
    resolving_ = create_operation(0);
    if (!resolving_) return fail("new asyn_io_operation failed.");
    if (plugin_support::is_no_server(server_.host)) {
        // Completes the operation by hand with an error, so the outcome arrives through
        // on_resolved like that of a real look-up.
        resolving_->get()->SetIoResult(platform::name_unresolvable, 0);
        resolving_->post_complete();
        return;
    }
    resolver_.emplace();
    if (failed(resolver_->resolve(server_.host, *resolving_))) fail("the server's name cannot be resolved");
}

void cmd_udp_handler::on_resolved() {
    plugin_support::asyn_dns_result result;
    read_dns_result(*resolving_, result);
    if (result.error != 0 || result.addresses.empty()) return fail("the server has no address");
    address_ = plugin_support::string_to_ipv4(pick_one(result.addresses));
    // Clears resolving_ along with the operation, so no later completion can be mistaken for the
    // look-up's.
    delete_operation(std::exchange(resolving_, nullptr));
    resolver_.reset();
    transmit();
}

void cmd_udp_handler::transmit() {
    // The one sending operation is still in use, so this turn is skipped. It has used up one of
    // sends_left all the same.
    if (exchange_->is_write_pending) return;
    IAsynIoOperation& operation = *exchange_->sending->get();
    operation.SetPeerAddress(address_, server_.port);
    // The buffer has room for 1024 bytes, but only the encoded ones may go out.
    operation.SetOpBufferRange(0, exchange_->length);
    if (failed(socket_->Write(&operation))) return fail("the datagram cannot be sent");
    exchange_->is_write_pending = true;
}

// If it cannot start now, the next timeout tries again.
void cmd_udp_handler::receive() {
    IAsynIoOperation& operation = *exchange_->receiving->get();
    operation.SetOpBufferRange(0, max_datagram_length);
    exchange_->is_read_pending = succeeded(socket_->Read(&operation));
}

void cmd_udp_handler::on_io_complete(asyn_io_operation* operation) {
    debug_assert(exchange_);
    if (operation == resolving_) return on_resolved();
    const auto [error, bytes] = operation->io_result();
    if (operation == exchange_->sending) return on_sent(error);
    exchange_->is_read_pending = false;
    if (error != 0 && error != platform::socket_message_too_long) return; // the next timeout reads again
    // A datagram from elsewhere or too long for the buffer is dropped, and reading goes on at once
    // without touching the timer or sends_left.
    if (error != 0 || !is_from_server(*operation)) return receive();
    on_datagram({operation->buffer(), bytes});
}

void cmd_udp_handler::on_sent(std::int32_t error) {
    exchange_->is_write_pending = false;
    // receiving is set after the first successful send, so it tells a repeat from the first send,
    // whose failure ends the command.
    if (exchange_->receiving) return; // sent again: if that has failed, the timer goes on
    if (error != 0) return fail("the datagram cannot be sent (error " + std::to_string(error) + ')');
    if (!exchange_->response) {
        end_exchange();
        return client_.on_response(nullptr);
    }
    exchange_->receiving = create_operation(max_datagram_length);
    if (!exchange_->receiving) return fail("new asyn_io_operation failed.");
    const std::int32_t interval = module_setting.get_int("hub", "udp_recv_timeout_interval", 8000);
    // The timer starts here, so neither the look-up nor the first write uses up the time for the
    // reply.
    restart_timer(reply_timer, plugin_support::timer_period(interval), true);
    receive();
}

void cmd_udp_handler::on_timeout(std::uint32_t) {
    debug_assert(exchange_);
    // With 3 sends, the first timeout leaves 2 and sends again, the second leaves 1 and sends
    // again, and the third leaves 0 and fails. A setting of 0 or less still gives one send.
    if (--exchange_->sends_left <= 0) return fail("no answer in time");
    if (!exchange_->is_read_pending) receive();
    transmit();
}

void cmd_udp_handler::on_datagram(std::string_view bytes) {
    // Both values are taken out first because end_exchange destroys the exchange, while the client
    // still needs the response.
    const std::unique_ptr<plugin_support::cmd> response = std::move(exchange_->response);
    const std::uint32_t expected = exchange_->sequence;
    try {
        response->decode(bytes.data(), bytes.size());
        const std::uint32_t actual = static_cast<const pseed_command&>(*response).sequence();
        // A reply with another sequence number ends the command with an error; reading does not go
        // on.
        if (actual != expected)
            throw io_exception("decode sequence should be [" + std::to_string(expected) +
                               "] but actually is [" + std::to_string(actual) + "].");
    } catch (const std::exception& failure) {
        return fail(failure.what());
    }
    end_exchange();
    client_.on_response(response.get());
}

bool cmd_udp_handler::is_from_server(const asyn_io_operation& operation) const {
    std::uint32_t address = 0;
    std::uint16_t port = 0;
    operation.get()->GetPeerAddress(&address, &port);
    return address == address_ && port == server_.port;
}

void cmd_udp_handler::end_exchange() {
    kill_timers();
    delete_all_operations();
    resolver_.reset();
    // The operation is already gone with delete_all_operations, so the pointer must not stay
    // behind.
    resolving_ = nullptr;
    exchange_.reset();
    if (const auto socket = std::move(socket_)) socket->Close();
}

void cmd_udp_handler::fail(const std::string& reason) {
    end_exchange();
    // The client may destroy the transport in this call, so no member may be used after it.
    client_.on_error(reason);
}

} // namespace corvale
