#include "framework/dns/resolver.h"

#include "framework/dns/request_list.h"
#include "platform/net/socket.h"
#include "plugin_support/base/assertion.h"
#include "plugin_support/base/thread.h"

#include <array>
#include <stdexcept>

namespace framework {
namespace {

constexpr std::uint16_t dns_port = 53;

// Queries the name servers from one socket, on a thread of its own.
class resolver final : private plugin_support::thread, private query_sender {
public:
    request_list& requests() { return requests_; }

    bool acquire() {
        const std::scoped_lock guard(users_lock_);
        if (users_ == 0 && !start()) return false;
        ++users_;
        return true;
    }

    void release(const asyn_io_manager& frame) {
        const std::scoped_lock guard(users_lock_);
        debug_assert(users_ > 0);
        requests_.end_requests(&frame);
        if (--users_ != 0) return;
        stop_and_wait();
        requests_.end_requests(nullptr);
        requests_.clear_cache();
        socket_.reset();
    }

private:
    void run() override {
        const std::array objects{stop_event(), requests_.work_event()};
        for (;;) {
            const bool unanswered = requests_.work();
            const auto [status, index] = platform::wait_any(objects, unanswered ? 1000 : platform::infinite);
            if (status == platform::wait_status::signalled && index == 0) return requests_.save_addresses();
            receive();
        }
    }

    bool send_query(std::string_view message, std::uint32_t server) override {
        if (!socket_) open_socket();
        return platform::send_datagram(socket_.get(), message.data(), message.size(), {server, dns_port});
    }

    void open_socket() {
        socket_ = platform::create_udp_socket();
        platform::bind_event(socket_.get(), requests_.work_event(), platform::socket_readable);
    }

    // Receives one datagram, if there is any. The event is set again for the next one.
    void receive() {
        std::array<std::uint8_t, 3072> buffer;
        platform::endpoint from;
        const auto size = platform::receive_datagram(socket_.get(), buffer.data(), buffer.size(), from);
        if (!size || from.port != dns_port) return;
        const adns_answer answer({buffer.data(), *size});
        if (answer.is_response()) requests_.on_answer(answer, from.address);
    }

    request_list requests_{*this};
    platform::unique_handle socket_; // empty before the first query, or if it could not be created
    std::mutex users_lock_;
    int users_ = 0;
};

resolver& service() {
    static resolver only;
    return only;
}

} // namespace

bool acquire_resolver() {
    try {
        return service().acquire();
    } catch (const std::runtime_error&) {
        return false;
    }
}

void release_resolver(const asyn_io_manager& frame) {
    service().release(frame);
}

void dns_submit(dns_request& request) {
    service().requests().submit(request);
}

void dns_cancel(const dns_request& request) {
    service().requests().cancel(request);
}

} // namespace framework
