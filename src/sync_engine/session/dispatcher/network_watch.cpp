#include "sync_engine/session/dispatcher/network_watch.h"

#include "platform/net/socket.h"

#include <utility>

namespace halvesta {
namespace {

using namespace std::chrono_literals;

constexpr auto shortest_sleep = 15s;

// Returns the address from which packets leave for the server, or 0 if there is no way to it.
std::uint32_t source_address(std::uint32_t server) {
    constexpr std::uint16_t any_port = 9; // nothing is sent
    const platform::unique_handle probe = platform::create_udp_socket();
    if (!platform::connect(probe.get(), {server, any_port})) return 0;
    return platform::local_endpoint(probe.get()).value_or(platform::endpoint()).address;
}

} // namespace

network_change network_watch::look(std::optional<std::uint32_t> server) {
    const auto now = platform::time_since_boot();
    const bool has_slept = now - std::exchange(last_look_, now) > shortest_sleep;
    if (std::exchange(server_, server) != server) own_address_ = 0; // another way may lead there
    const std::uint32_t address = server ? source_address(*server) : 0;
    const bool was_cut_off = std::exchange(is_cut_off_, server && address == 0);
    const bool has_moved = address != 0 && own_address_ != 0 && address != own_address_;
    if (address != 0) own_address_ = address;
    if (has_slept || has_moved) return network_change::lost;
    return was_cut_off && !is_cut_off_ ? network_change::returned : network_change::none;
}

} // namespace halvesta
