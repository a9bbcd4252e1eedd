#pragma once

#include "download/hub_protocol/hub_commands.h"
#include "download/pipes/server_resource.h"
#include "interfaces/tasks/peer_modules.h"

namespace ferrant {

// The hub's answer to a query. Without a CID or a size it knows nothing of the file.
struct hub_info {
    static constexpr std::uint8_t not_set = 255;
    static constexpr std::uint32_t allows_vote = 2; // in `flags`

    query_kind kind = query_kind::by_url;
    std::vector<com_ptr<server_resource>> resources;
    std::uint64_t file_size = 0;
    std::optional<content_id> cid;
    std::optional<content_id> gcid;
    std::int32_t gcid_level = 0; // see gcid_level
    std::vector<content_id> bcids;
    std::uint32_t block_size = 0;
    std::uint32_t flags = 0;
    std::string file_extension;
    std::uint8_t task_flag = 0; // for the task's client

    hub_peer_values peers;
    std::uint8_t link_rank = not_set;
    std::int32_t user_agent_index = -1; // of the statistics data's list, or -1

    // For the origin.
    std::uint8_t origin_level = not_set;
    std::uint8_t origin_use_priority = not_set;
    origin_hub_values origin_values;

    bool knows_file() const { return cid.has_value() && file_size != 0; }
};

// Why the hub has not answered a query.
struct hub_failure {
    enum failure_kind : std::int32_t { other = 1, asked_to_wait = 2 };

    failure_kind kind = other;
    std::uint32_t wait_seconds = 0; // for asked_to_wait
    bool has_answer = false;        // the hub has said so itself
};

} // namespace ferrant
