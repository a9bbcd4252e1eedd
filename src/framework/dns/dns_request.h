#pragma once

#include <atomic>
#include <cstdint>
#include <span>
#include <string>
#include <vector>

namespace framework {

class asyn_io_manager;

// The result of a look-up. Clients see these numbers.
enum class dns_result : std::int32_t {
    resolved = 0,
    failed = 1, // every attempt failed
    service_stopped = 2,
    no_host = 3, // the name was empty
    pending = 5,
    failed_recently = 7, // so no query was sent
};

// One look-up. It must stay in place from dns_submit until it completes or is cancelled.
class dns_request {
public:
    // `frame` is the frame that waits for the result, if any; its look-ups are aborted when it stops.
    explicit dns_request(std::string_view host, const asyn_io_manager* frame = nullptr)
        : name(host.ends_with('.') ? host.substr(0, host.size() - 1) : host), frame(frame) {}
    dns_request(const dns_request&) = delete;
    dns_request& operator=(const dns_request&) = delete;
    virtual ~dns_request() = default;

    void complete(dns_result how, std::vector<std::string> found) {
        addresses_ = std::move(found);
        result_ = how;
        on_end();
    }

    const std::string name; // without a trailing dot, which is ignored
    const asyn_io_manager* const frame;

    dns_result result() const { return result_; }
    std::span<const std::string> addresses() const { // dotted; empty while pending
        return result() == dns_result::pending ? std::span<const std::string>() : addresses_;
    }

private:
    // Called on completion, on any thread. This is the last use of the request, which may be destroyed by the
    // time the call returns.
    virtual void on_end() = 0;

    std::vector<std::string> addresses_;
    std::atomic<dns_result> result_{dns_result::pending};
};

} // namespace framework
