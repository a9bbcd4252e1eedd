#pragma once

#include "download/tasks/content_ids/content_id.h"

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

namespace ferrant {

// Tells the hub how fast the servers of one run were. Its URLs hold no login and no session id.
struct cmd_report_res_quality {
    static constexpr std::uint32_t code = 3019;

    struct resource {
        std::string url;
        std::string redirected_url; // empty if there was no redirect
        std::string referrer;
        std::uint64_t bytes = 0;
        std::uint32_t milliseconds = 0;
        std::uint32_t average_speed = 0; // bytes per second
    };

    std::string peer_id;
    std::uint32_t run_milliseconds = 0;
    std::uint64_t file_size = 0;
    std::optional<content_id> cid;
    std::optional<content_id> gcid;
    std::vector<resource> resources;
    std::uint32_t user_download_speed_limit = 0;
};

} // namespace ferrant
