#pragma once

#include <atomic>
#include <cstdint>
#include <span>
#include <string>
#include <vector>

namespace framework {

class asyn_io_manager;

// How a look-up has ended. Clients see the numbers.
enum class dns_result : std::int32_t {
    resolved = 0,
    failed = 1, // every try
    service_stopped = 2,
    no_host = 3, // the name was empty
    pending = 5,
    failed_recently = 7, // so nobody was asked
};

// One look-up. From dns_submit until it has ended or was cancelled it stays where it is.
class dns_request {
public:
    // The frame that waits for the end, if one does: its look-ups end with it.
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

    const std::string name; // without the final dot, which means nothing here
    const asyn_io_manager* const frame;

    dns_result result() const { return result_; }
    std::span<const std::string> addresses() const { // dotted; none before the end
        return result() == dns_result::pending ? std::span<const std::string>() : addresses_;
    }

private:
    // On any thread. The last that is done with the request, which may be gone when this returns.
    virtual void on_end() = 0;

    std::vector<std::string> addresses_;
    std::atomic<dns_result> result_{dns_result::pending};
};

} // namespace framework
