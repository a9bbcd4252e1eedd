#pragma once

#include "download/hub_protocol/hub_commands.h"
#include "download/pipes/server_resource.h"

namespace ferrant {

// Each names a server as reports do: without its login and without session ids.
server_urls get_reported_urls(const server_resource& server);
cmd_report_change_ex::change get_reported_change(const server_resource& server, std::uint32_t kind);

// Returns true if the server was redirected to a web page, as happens when a link has expired.
bool is_redirected_to_page(const server_resource& server);

} // namespace ferrant
