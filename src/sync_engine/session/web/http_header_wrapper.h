#pragma once

#include "plugin_support/transport/server_route.h"

#include <vector>

namespace halvesta {

// Builds the heads of HTTP requests, each with its empty last line, for the route that they will take.
class http_header_wrapper {
public:
    explicit http_header_wrapper(plugin_support::server_route route) : route_(std::move(route)) {}

    void set_cookies(std::vector<std::string> cookies) { cookies_ = std::move(cookies); } // each "name=value"

    std::string build_get(std::string_view path) const;
    std::string build_post(std::string_view path, std::size_t body_length) const;

private:
    std::string common_lines() const;

    const plugin_support::server_route route_;
    std::vector<std::string> cookies_;
};

} // namespace halvesta
