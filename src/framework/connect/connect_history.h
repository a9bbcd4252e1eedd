#pragma once

#include <cstdint>
#include <span>
#include <string>
#include <unordered_map>

namespace framework {

// How the last connect to every host and address went. That ranks those to come.
class connect_history {
public:
    explicit connect_history(std::uint32_t slow = 0) : slow_(slow) {}

    void succeeded(const std::string& host, std::uint16_t port, std::uint32_t milliseconds);
    void failed(const std::string& host, std::uint16_t port);

    int score(const std::string& host, std::uint16_t port) const; // the higher the more promising

    // The address to try when `picked` is the one that chance would take: the first before it with a better
    // score, if there is one.
    std::size_t choose(std::span<const std::string> addresses, std::uint16_t port, std::size_t picked) const;

private:
    std::uint32_t slow_; // milliseconds; a connect that took longer counts as a slow one
    std::unordered_map<std::string, std::uint32_t> times_; // by "host:port"; all ones after a failure
};

} // namespace framework
