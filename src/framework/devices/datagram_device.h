#pragma once

#include "framework/devices/asyn_io_device.h"

namespace framework {

// A socket that transfers one datagram per request, from or to the record's peer.
class asyn_datagram_device final : public asyn_io_device {
public:
    explicit asyn_datagram_device(singleton_instance& engine) : manager_(engine.io_manager) {}

    void attach(platform::unique_handle socket) { socket_ = std::move(socket); }
    // Creates a UDP socket and binds it to `local`. Returns false, with last_error(), if that fails.
    bool bind(platform::endpoint local) {
        platform::unique_handle created = platform::create_udp_socket();
        if (!created || !platform::bind(created.get(), local)) return false;
        attach(std::move(created));
        return true;
    }
    platform::handle socket() const { return socket_.get(); }

    bool read(asyn_io_operation& record, std::uint32_t length, std::uint32_t offset) override {
        char* const data = record.buffer() + offset;
        record.peer = {}; // clears the previous request's sender
        if (!manager_.queue().receive_from(socket(), record, data, length)) return false;
        record.begin(request_type::receive, socket());
        return true;
    }
    bool write(asyn_io_operation& record, std::uint32_t length, std::uint32_t offset) override {
        const char* const data = record.buffer() + offset;
        if (!manager_.queue().send_to(socket(), record, data, length)) return false;
        record.begin(request_type::send, socket());
        return true;
    }
    void close() override { socket_.reset(); }

private:
    asyn_io_manager& manager_;
    platform::unique_handle socket_;
};

} // namespace framework
