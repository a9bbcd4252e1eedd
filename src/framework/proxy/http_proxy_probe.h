// The request with which an HTTP proxy is tested, and what its answer means.
#pragma once

#include "interfaces/frame/asyn_frame.h"
#include "plugin_support/url/proxy_info.h"

#include <optional>

namespace framework {

inline constexpr std::uint32_t max_probe_header = 8192;

// Returns a GET of the product's web site, with credentials if there is a user name.
std::string make_probe_request(const plugin_support::proxy_info& proxy);

// Returns the result for the bytes received so far, or nothing if more are needed. Every status but 407 shows
// a proxy that works: the others are about the web site, not about the client.
std::optional<proxy_test_result> judge_probe_answer(std::string_view answer);

} // namespace framework
