#pragma once

#include "plugin_support/framework_client/asyn_dns.h"
#include "plugin_support/framework_client/asyn_io_handler.h"

#include <functional>
#include <optional>
#include <string>

namespace halvesta {

// Resolves one host name, as often as it is asked to. Frame thread only.
class asyn_dns_handler final : private plugin_support::asyn_io_handler {
public:
    // Receives one of the host's addresses, chosen at random, in network byte order; nullopt on failure.
    using receiver = std::function<void(std::optional<std::uint32_t>)>;

    asyn_dns_handler(std::string host, receiver on_result)
        : host_(std::move(host)), on_result_(std::move(on_result)) {}

    // Starts a look-up, in place of a pending one. A failure may be reported inside the call.
    void start();
    void cancel() { delete_all_operations(); }

private:
    void on_io_complete(plugin_support::asyn_io_operation* operation) override;
    void report(std::optional<std::uint32_t> address);

    const std::string host_;
    const receiver on_result_;
    plugin_support::asyn_dns dns_;
    bool is_failing_ = false; // so that only the first of a series of failures is logged
};

} // namespace halvesta
