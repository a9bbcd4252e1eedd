#pragma once

#include "download/hub_protocol/hub_commands.h"
#include "download/pipes/server_resource.h"

namespace ferrant {

// Returns how reports name a server: without its login and without session ids.
server_urls get_reported_urls(const server_resource& server);

// Returns true if the server was redirected to a web page, as happens when a link has expired.
bool is_redirected_to_page(const server_resource& server);

} // namespace ferrant
