#include "sync_engine/session/link/asyn_dns_handler.h"

#include "platform/debug_text.h"
#include "plugin_support/machine/address_text.h"

#include <random>

namespace halvesta {

void asyn_dns_handler::start() {
    cancel();
    auto* const operation = create_operation(0);
    if (!operation || failed(dns_.resolve(host_, *operation))) report(std::nullopt);
}

void asyn_dns_handler::on_io_complete(plugin_support::asyn_io_operation* operation) {
    plugin_support::asyn_dns_result result;
    if (!read_dns_result(*operation, result) || result.error != 0 || result.addresses.empty())
        return report(std::nullopt);
    report(
        plugin_support::string_to_ipv4(result.addresses[std::random_device()() % result.addresses.size()]));
}

void asyn_dns_handler::report(std::optional<std::uint32_t> address) {
    cancel();
    if (!std::exchange(is_failing_, !address) && !address)
        platform::write_debug_text("cannot resolve " + host_);
    on_result_(address);
}

} // namespace halvesta
