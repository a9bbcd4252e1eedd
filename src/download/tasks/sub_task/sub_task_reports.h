// What a P2SP sub-task tells the hub when its client asks for it.
#pragma once

#include "download/tasks/sub_task/sub_task_search.h"

namespace ferrant {

// What the client of IP2spSubTask3::InsertServer names.
struct server_insertion {
    content_id cid{};
    content_id gcid{};
    std::int32_t first_value = 0;
    std::vector<std::string> servers;
    std::string suffix;
    std::int32_t second_value = 0;
};

void insert_server(const sub_task_parameters& parameters, const server_res_store& store,
                   const sub_task_search& search, bool have_peers_delivered, const server_insertion& given);

// Names the servers that have not what the hub thinks.
void report_changes(const sub_task_parameters& parameters, const server_res_store& store,
                    const sub_task_search& search);

} // namespace ferrant
