// What a task tells its client and the hub about its sources.
#pragma once

#include "download/pipes/server_res_store.h"
#include "download/tasks/records/task_information.h"
#include "download/tasks/records/task_parameters.h"
#include "interfaces/task.h"
#include "interfaces/task_info_for_dispatcher.h"

#include <vector>

namespace ferrant {

// Clients see the numbers of these two.
enum origin_status_code : std::int32_t {
    origin_idle = 0,
    origin_connecting = 1,
    origin_downloading = 2,
    origin_failed = 3,
};
struct search_status {
    static constexpr std::int32_t no_searcher = 3;

    std::int32_t status = no_searcher;
    std::int32_t source_count = 0; // without the origin; 0 unless the task runs
};

origin_status_code get_origin_status(const server_res_store& store);
search_status get_search_status(const task_information& info, const server_res_store& store);
// Returns an entry for each resource, or none unless the task runs.
std::vector<pipe_info> get_pipe_info(const task_information& info, const server_res_store& store);
source_statistics get_source_statistics(const server_res_store& store);
task_statistics get_statistics(const server_res_store& store);

// Completes the result area of a run that has failed. `dispatched` are the dispatcher's resources.
void write_final_statistics(error_info& result, resource_mode mode, const server_resource& origin,
                            const std::vector<com_ptr<IResource>>& dispatched);
// Returns the result detail of a run that had only its origin.
result_detail_code origin_only_detail(resource_mode mode);

// Tells the hub how fast each server was, unless the task plays or no server has answered for long enough.
void report_res_quality(const task_information& info, const server_res_store& store,
                        std::uint32_t run_milliseconds);

} // namespace ferrant
