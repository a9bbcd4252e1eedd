#include "framework/proxy/socks_udp_socket.h"

#include "interfaces/frame/asyn_dns.h"
#include "plugin_support/machine/address_text.h"

#include <algorithm>

namespace framework {
namespace {

constexpr std::uint32_t max_write_buffer = 1400;
constexpr std::uint32_t min_read_window = 1500;
constexpr std::uint32_t max_relay_datagram = 2048;

char* window_of(CAsynIoOperation& operation) {
    return operation.record().buffer() + operation.window_offset();
}

// Receives until a well-formed datagram comes from the relay, and gives the client its payload and sender.
class relay_read final : public compound_request {
public:
    relay_read(asyn_io_manager& manager, asyn_datagram_device& device, platform::endpoint relay,
               CAsynIoOperation& client)
        : compound_request(manager, max_relay_datagram, E_ABORT), device_(device), relay_(relay),
          client_(client) {}

private:
    void start_first_step() override { receive(); }

    void receive() {
        if (!device_.read(record_, max_relay_datagram, 0)) finish(platform::last_error());
    }

    void on_step_complete() override {
        const std::int32_t error = record_.result_error();
        const bool has_sender = error == 0 || error == platform::socket_message_too_long;
        if (has_sender && record_.peer != relay_) return receive();
        if (error != 0) return finish(error);
        const auto datagram = decode_relay_datagram({record_.buffer(), record_.bytes});
        if (!datagram) return receive();
        client_.SetPeerAddress(datagram->peer.address, datagram->peer.port);
        finish(0, datagram->payload.copy(window_of(client_), client_.window_length()));
    }

    asyn_datagram_device& device_;
    const platform::endpoint relay_;
    CAsynIoOperation& client_;
};

// Sends the client's window to the relay, behind a header that names the destination.
class relay_write final : public compound_request {
public:
    relay_write(asyn_io_manager& manager, asyn_datagram_device& device, platform::endpoint relay,
                CAsynIoOperation& client)
        : compound_request(manager, relay_header_size + client.window_length(), E_ABORT), device_(device) {
        const relay_datagram datagram{client.record().peer, {window_of(client), client.window_length()}};
        std::ranges::copy(encode_relay_datagram(datagram), record_.buffer());
        record_.peer = relay;
    }

private:
    void start_first_step() override {
        if (!device_.write(record_, record_.buffer_size(), 0)) finish(platform::last_error());
    }

    void on_step_complete() override {
        const std::int32_t error = record_.result_error();
        finish(error, error == 0 ? record_.bytes - relay_header_size : 0);
    }

    asyn_datagram_device& device_;
};

} // namespace

HRESULT CAsynSock5UdpSocket::BindAsync(std::uint32_t address, std::uint16_t port,
                                       IAsynIoOperation* operation) {
    if (!manager_.in_frame_thread()) return E_ACCESSDENIED;
    if (state_ != state::unbound) return E_UNEXPECTED;
    bind_ = operation;
    const auto local =
        datagrams_.bind({address, port}) ? platform::local_endpoint(datagrams_.socket()) : std::nullopt;
    if (!local)
        finish_bind(platform::last_error());
    else if (const HRESULT started = platform::catch_bad_alloc([&] { return associate(*local); });
             failed(started))
        finish_bind(started);
    return S_OK;
}

HRESULT CAsynSock5UdpSocket::associate(platform::endpoint local) {
    const socks_request request{socks_command::udp_associate,
                                {plugin_support::ip_to_string(local.address), local.port}};
    negotiator_ = make_request<socks_wrapper>(manager_, control_, socks_negotiation(proxy_, request), 0,
                                              [this](const socks_address& relay) { relay_address_ = relay; });
    if (const HRESULT made = frame_.CreateAsynIoOperation(this, bind_step_.out()); failed(made)) return made;
    bind_step_->SetOpParam(0);
    state_ = state::associating;
    negotiator_->start(CAsynIoOperation::from(bind_step_.get())->take_record());
    return S_OK;
}

HRESULT CAsynSock5UdpSocket::OnIoComplete(IAsynIoOperation* step) {
    std::int32_t error = 0;
    step->GetIoResult(&error, nullptr);
    if (error != 0)
        finish_bind(error);
    else if (state_ == state::associating)
        on_associated();
    else
        on_resolved();
    return S_OK;
}

void CAsynSock5UdpSocket::on_associated() {
    const auto& [host, port] = relay_address_;
    relay_.port = port;
    if (is_dotted_address(host)) {
        relay_.address = plugin_support::string_to_ipv4(host);
        return finish_bind(0);
    }
    state_ = state::resolving;
    com_ptr<IAsynDns> dns;
    if (failed(frame_.CreateDns(dns.out())) ||
        failed(dns->Resolve(bind_step_.get(), host.size(), host.data())))
        finish_bind(-1); // an empty name, too
}

void CAsynSock5UdpSocket::on_resolved() {
    com_ptr<IUnknown> answer;
    bind_step_->GetOpObject(answer.out());
    finish_bind(succeeded(answer.as<IAsynDnsResult>()->GetAddress(0, &relay_.address)) ? 0 : -1);
}

void CAsynSock5UdpSocket::finish_bind(std::int32_t error) {
    state_ = error == 0 ? state::ready : state::failed;
    complete_operation(std::exchange(bind_, nullptr).get(), error);
    if (const com_ptr<IAsynIoOperation> step = std::move(bind_step_)) step->Detach();
}

HRESULT CAsynSock5UdpSocket::GetLocalAddress(std::uint32_t* address, std::uint16_t* port) {
    if (!manager_.in_frame_thread()) return E_ACCESSDENIED;
    if (state_ != state::ready) return E_UNEXPECTED;
    if (address) *address = relay_.address;
    if (port) *port = relay_.port;
    return S_OK;
}

HRESULT CAsynSock5UdpSocket::check_transfer(const CAsynIoOperation* client,
                                            const request_ptr& previous) const {
    if (!manager_.in_frame_thread()) return E_ACCESSDENIED;
    if (state_ != state::ready) return E_UNEXPECTED;
    if (!client || client->is_busy() || !client->has_buffer_window()) return E_INVALIDARG;
    return previous && previous->is_running() ? E_UNEXPECTED : S_OK;
}

HRESULT CAsynSock5UdpSocket::Read(IAsynIoOperation* operation) {
    CAsynIoOperation* const client = CAsynIoOperation::from(operation);
    if (const HRESULT checked = check_transfer(client, read_); failed(checked)) return checked;
    if (client->window_length() < min_read_window) return E_INVALIDARG;
    return platform::catch_bad_alloc([&] {
        read_ = make_request<relay_read>(manager_, datagrams_, relay_, *client);
        read_->start(client->take_record());
    });
}

HRESULT CAsynSock5UdpSocket::Write(IAsynIoOperation* operation) {
    CAsynIoOperation* const client = CAsynIoOperation::from(operation);
    if (const HRESULT checked = check_transfer(client, write_); failed(checked)) return checked;
    if (client->record().buffer_size() > max_write_buffer) return E_INVALIDARG;
    return platform::catch_bad_alloc([&] {
        write_ = make_request<relay_write>(manager_, datagrams_, relay_, *client);
        write_->start(client->take_record());
    });
}

HRESULT CAsynSock5UdpSocket::Close() {
    if (!manager_.in_frame_thread()) return E_ACCESSDENIED;
    if (state_ == state::closed) return E_UNEXPECTED;
    negotiator_.reset();
    read_.reset();
    write_.reset();
    control_.close();
    datagrams_.close();
    finish_bind(E_ABORT); // if one is in progress
    state_ = state::closed;
    return S_OK;
}

} // namespace framework
