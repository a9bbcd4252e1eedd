// The texts that an HTTP pipe sends.
#pragma once

#include "download/pipes/server_resource.h"
#include "download/tasks/range_types.h"
#include "plugin_support/url/proxy_info.h"

#include <optional>

namespace ferrant {

// Returns the request for a range of the file at `url`, which is the resource's own or one that it was
// redirected to; only its own server gets its cookie and login. `proxy` is the HTTP proxy that will read the
// request, or null; through one, an FTP URL gives a request for the whole file. Returns nothing if the URL
// has another protocol, or if a text would break the request.
std::optional<std::string> make_range_request(const server_resource& resource,
                                              const plugin_support::url_record& url, range wanted,
                                              const plugin_support::proxy_info* proxy);

// Returns the request for a tunnel through an HTTP proxy, to a host that make_range_request accepts.
std::string make_tunnel_request(std::string_view host, std::uint16_t port,
                                const plugin_support::proxy_info& proxy);

} // namespace ferrant
