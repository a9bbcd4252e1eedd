/*
 * Accepts a URL only if its host is non-empty, without reserved characters or ones that need
 * escaping, and its port is neither 0 nor above 65535.
 */
#include "download/pipes/server_route.h"

#include "plugin_support/url/url_codec.h"

#include <algorithm>

namespace ferrant {

bool has_valid_server(const plugin_support::url_record& url) {
    const auto breaks_host = [](char c) {
        return plugin_support::url_char_needs_escape(c) || plugin_support::is_url_reserved_char(c);
    };
    return !url.host.empty() && std::ranges::none_of(url.host, breaks_host) && url.port != 0 &&
           url.port <= UINT16_MAX;
}

} // namespace ferrant
