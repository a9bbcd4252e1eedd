/*
 * Keeps the last connect time or failure per host and port in one map and turns it into scores
 * that rank hosts and addresses.
 */
#include "framework/connect/connect_history.h"

#include <algorithm>

namespace framework {
namespace {

constexpr std::uint32_t has_failed = 0xFFFFFFFF;

std::string name_of(const std::string& host, std::uint16_t port) {
    return host + ':' + std::to_string(port);
}

} // namespace

void connect_history::succeeded(const std::string& host, std::uint16_t port, std::uint32_t milliseconds) {
    times_[name_of(host, port)] = milliseconds;
}

void connect_history::failed(const std::string& host, std::uint16_t port) {
    times_[name_of(host, port)] = has_failed;
}

// The failure mark is tested before the time, or it would count as slow. With slow_ at 200, 200 ms
// scores 80, 201 ms scores 20, and an unknown host 50.
int connect_history::score(const std::string& host, std::uint16_t port) const {
    const auto found = times_.find(name_of(host, port));
    if (found == times_.end()) return 50;
    const std::uint32_t time = found->second;
    if (time == has_failed) return 0;
    if (time == 0) return 90;
    return time > slow_ ? 20 : 80;
}

// The list must not be empty, as the 0 returned then is no valid index.
std::size_t connect_history::best(std::span<const std::string> addresses, std::uint16_t port) const {
    const auto score_of = [&](const std::string& it) { return score(it, port); };
    return std::ranges::max_element(addresses, {}, score_of) - addresses.begin();
}

// With scores 50, 80, 20 and picked 2, the result is 0: the first better one, not the best.
std::size_t connect_history::choose(std::span<const std::string> addresses, std::uint16_t port,
                                    std::size_t picked) const {
    const int to_beat = score(addresses[picked], port);
    const auto before = addresses.first(picked);
    return std::ranges::find_if(before, [&](const std::string& it) { return score(it, port) > to_beat; }) -
           before.begin();
}

} // namespace framework
