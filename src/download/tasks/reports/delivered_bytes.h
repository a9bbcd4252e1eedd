#pragma once

#include "download/tasks/content_ids/hub_bcid_record.h"

#include <string>
#include <string_view>
#include <utility>
#include <vector>

namespace ferrant {

// How many bytes of a file each kind of source has delivered.
struct delivered_bytes {
    std::uint64_t origin = 0;
    std::uint64_t other_servers = 0;
    std::uint64_t peers = 0; // with the next three
    std::uint64_t scdn = 0;
    std::uint64_t dcdn = 0;
    std::uint64_t relay = 0;
    std::uint64_t bt = 0;
    std::uint64_t emule = 0;

    // Of the only server that has delivered anything; empty if there were several, or others than servers.
    std::string only_server;

    // Returns how far the content ids of the file can be relied on.
    gcid_level get_gcid_level() const;
};

// Sums what each URL has delivered.
delivered_bytes sum_delivered(const std::vector<std::pair<std::string, std::uint64_t>>& totals,
                              std::string_view origin_url);

} // namespace ferrant
