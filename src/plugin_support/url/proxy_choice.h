#pragma once

#include "plugin_support/url/proxy_info.h"

namespace plugin_support {

// The proxy that the user has chosen, as "proxy_info" of "env" and the account's settings keep it:
// "type;host;port;user;password;use_system;". Only the password may contain a semicolon.
struct proxy_choice {
    proxy_info proxy;
    std::int32_t use_system = 0;

    static proxy_choice from_text(std::string_view text); // no proxy if the text is malformed
    std::string to_text() const;
};

} // namespace plugin_support
