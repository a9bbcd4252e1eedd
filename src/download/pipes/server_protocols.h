#pragma once

namespace ferrant {

// Returns true if a task can download from a URL of this url_protocol: HTTP, FTP, both over TLS,
// and the streaming protocols while the host has a media module.
bool is_supported_server_protocol(int protocol);

} // namespace ferrant
