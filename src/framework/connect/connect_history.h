#pragma once

#include <cstdint>
#include <span>
#include <string>
#include <unordered_map>

namespace framework {

// The result of the last connect to each host and address, used to rank later connects.
class connect_history {
public:
    explicit connect_history(std::uint32_t slow = 0) : slow_(slow) {}

    void succeeded(const std::string& host, std::uint16_t port, std::uint32_t milliseconds);
    void failed(const std::string& host, std::uint16_t port);

    int score(const std::string& host, std::uint16_t port) const; // higher is better

    // Returns the index of the address to try first: the one with the best score, the first of several.
    std::size_t best(std::span<const std::string> addresses, std::uint16_t port) const;

    // Returns the index of the address to try next, given a random pick: the first earlier address with a
    // better score, or else `picked`.
    std::size_t choose(std::span<const std::string> addresses, std::uint16_t port, std::size_t picked) const;

private:
    std::uint32_t slow_; // milliseconds; a connect that took longer counts as slow
    std::unordered_map<std::string, std::uint32_t> times_; // by "host:port"; all ones after a failure
};

} // namespace framework
