#include "sync_engine/session/web/http_response_parse.h"

#include "plugin_support/wire/byte_stream.h"

#include <algorithm>

namespace halvesta {

std::optional<http_response_parse> http_response_parse::parse(std::string_view body) {
    try {
        http_response_parse parsed;
        plugin_support::byte_stream in(body.data(), body.size());
        for (std::uint32_t count = in.read_u32(); count > 0; --count)
            parsed.pairs_.push_back({in.read_string_host_order(), in.read_string_host_order()});
        return parsed;
    } catch (const plugin_support::p2p_cmd_exception&) {
        return std::nullopt;
    }
}

std::optional<std::string> http_response_parse::value(std::string_view name) const {
    const auto found = std::ranges::find(pairs_, name, &pair::name);
    if (found == pairs_.end()) return std::nullopt;
    return found->value;
}

} // namespace halvesta
