/*
 * Opens a port on a SOCKS5 proxy and hands over the connection that arrives there. Open sends BIND
 * over a new connection and keeps the bound address; Accept waits on the same connection and then
 * gives it to the client's operation. Both go through negotiate, whose request in negotiator_ also
 * marks the listener as open. The methods run on the frame thread.
 */
#include "framework/proxy/socks_listener.h"

#include "plugin_support/com/string_setter.h"

namespace framework {

void* CAsynSock5TcpListener::find_other_interface(const guid& id) {
    return id == IAsynTcpListener::iid ? static_cast<IAsynTcpListener*>(this) : nullptr;
}

HRESULT CAsynSock5TcpListener::Open(std::uint16_t, IAsynIoOperation* operation) {
    if (!in_frame_thread()) return E_ACCESSDENIED;
    if (is_open()) return E_UNEXPECTED;
    CAsynIoOperation* const client = CAsynIoOperation::from(operation);
    if (!client || client->is_busy()) return E_INVALIDARG;
    return platform::catch_bad_alloc([&] {
        connection_ = platform::make_object<CAsynTcpSocket>(engine_);
        negotiate(*client, {proxy_, {{socks_command::bind, peer_}}}, [this](const socks_address& bound) {
            bound_address_ = bound;
            can_accept_ = true;
        });
    });
}

HRESULT CAsynSock5TcpListener::Accept(IAsynIoOperation* operation) {
    if (!in_frame_thread()) return E_ACCESSDENIED;
    if (!is_open()) return E_UNEXPECTED;
    CAsynIoOperation* const client = CAsynIoOperation::from(operation);
    if (!client || client->is_busy()) return E_INVALIDARG;
    // An Open or Accept is still in progress, and a new negotiation would cancel it.
    if (negotiator_->is_running()) return E_UNEXPECTED;
    client->SetOpObject(nullptr);
    // Uses up the one accept before the negotiation starts, so a later call completes with -1.
    if (!std::exchange(can_accept_, false)) {
        complete_operation(client, -1);
        return S_OK;
    }
    return platform::catch_bad_alloc([&] {
        negotiate(*client, socks_negotiation(proxy_), [this, client](const socks_address&) {
            // connection_ becomes null but negotiator_ stays, so the listener counts as open until
            // Close, which then leaves the accepted connection alone.
            client->SetOpObject(static_cast<IAsynTcpSocket*>(std::exchange(connection_, nullptr).get()));
        });
    });
}

void CAsynSock5TcpListener::negotiate(CAsynIoOperation& client, socks_negotiation negotiation,
                                      socks_wrapper::success_callback on_success) {
    // If this throws during Open, negotiator_ stays null and the listener remains closed.
    negotiator_ = make_request<socks_wrapper>(engine_.io_manager, connection_->open_device(),
                                              std::move(negotiation), 0, std::move(on_success));
    negotiator_->start(client.take_record());
}

HRESULT CAsynSock5TcpListener::GetLocalAddress(IStringSetter* address, std::uint16_t* port) {
    if (!in_frame_thread()) return E_ACCESSDENIED;
    // Passes as soon as Open has started; until the first reply the host is empty and the port 0.
    if (!is_open()) return E_UNEXPECTED;
    if (!address || !port) return E_INVALIDARG;
    *port = bound_address_.port;
    return plugin_support::return_string(bound_address_.host, address);
}

HRESULT CAsynSock5TcpListener::Close() {
    if (!in_frame_thread()) return E_ACCESSDENIED;
    if (!is_open()) return E_UNEXPECTED;
    // Cancels the request before its connection goes, since a step may still be using the device.
    negotiator_.reset();
    connection_ = nullptr;
    bound_address_ = {};
    can_accept_ = false;
    return S_OK;
}

} // namespace framework
