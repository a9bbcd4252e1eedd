#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

struct proxy_record;

namespace plugin_support {

// These numbers are passed through interfaces, so their values are fixed.
enum proxy_types : std::int32_t { NO_PROXY = 0, SOCKS5_PROXY = 1, HTTP_PROXY = 2, FTP_PROXY = 3 };

struct proxy_info {
    std::int32_t proxy_type = NO_PROXY;
    std::string host;
    std::uint16_t port = 0;
    std::string user;
    std::string password;

    bool operator==(const proxy_info&) const = default;

    // Returns true if there is no proxy, or one with a host and a port.
    bool is_valid() const { return proxy_type == NO_PROXY || (!host.empty() && port != 0); }

    // Parses "host:80", "http://host:80" or "ftp://host:21"; without a scheme the proxy has the given type.
    // Returns nothing for any other text.
    static std::optional<proxy_info> parse_address(std::string_view text, std::int32_t type);

    // Returns nothing if the record claims a text longer than its field.
    static std::optional<proxy_info> from_record(const proxy_record& record);
    // Fills the record, but not its bytes beyond the texts. Returns false if a text is longer than its field.
    bool to_record(proxy_record& record) const;
};

} // namespace plugin_support
