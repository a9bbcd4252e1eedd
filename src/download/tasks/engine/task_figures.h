// What a task tells its client about its sources.
#pragma once

#include "download/tasks/engine/source_modules.h"
#include "download/tasks/records/task_information.h"
#include "download/tasks/records/task_parameters.h"
#include "download/tasks/reports/res_gather.h"
#include "download/tasks/search/p2s_res_searcher.h"
#include "interfaces/dispatcher/task_info_for_dispatcher.h"
#include "interfaces/tasks/task.h"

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
    enum state : std::int32_t { searching = 0, found = 1, done = 2, no_searcher = 3 };

    std::int32_t status = no_searcher;
    std::int32_t source_count = 0; // without the origin; 0 unless the task runs
};

origin_status_code get_origin_status(const server_res_store& store);
// `searcher` may be null.
search_status get_search_status(const task_information& info, const server_res_store& store,
                                const source_modules& modules, const res_gather& gather,
                                const p2s_res_searcher* searcher);
// Returns an entry for each resource, or none unless the task runs.
std::vector<pipe_info> get_pipe_info(const task_information& info, const server_res_store& store,
                                     const source_modules& modules);
// Cuts a URL that is too long for the record.
pipe_info to_pipe_info(const resource_entry& figures);
// Adds the figures of the servers to those of the peers.
source_statistics get_source_statistics(const server_res_store& store, source_statistics peers);
task_statistics get_statistics(const server_res_store& store, const source_modules& modules);
// Returns the bytes that all sources have delivered.
resource_info_ex::totals get_byte_totals(const task_information& info, const source_modules& modules);

// Completes the result area of a run that has failed. `dispatched` are the dispatcher's resources.
void write_final_statistics(error_info& result, resource_mode mode, bool has_hub_info,
                            const server_resource& origin, const std::vector<com_ptr<IResource>>& dispatched);
// Returns the result detail of a run that had only its origin.
result_detail_code origin_only_detail(resource_mode mode);

} // namespace ferrant
