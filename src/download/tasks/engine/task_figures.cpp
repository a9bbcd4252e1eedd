/*
 * Works out what a task reports about its sources, from the server store, the task's record and
 * the peer modules. The functions keep no state: each takes the present figures and returns or
 * fills a record. Server figures and peer figures are kept by different objects, so most of the
 * work is joining the two without counting the origin where it does not belong. For a failed run,
 * write_final_statistics chooses the class and the detail of the failure.
 */
#include "download/tasks/engine/task_figures.h"

#include <algorithm>

namespace ferrant {
namespace {

bool runs(const task_information& info) {
    // Relies on the order of result_state: a state that compares below stopped counts as running.
    return info.state < result_state::stopped;
}

bool has_delivered(const com_ptr<IResource>& resource) {
    std::uint64_t bytes = 0;
    // A resource that cannot tell its bytes counts as one that delivered nothing.
    return succeeded(resource->GetReceivedBytes(&bytes)) && bytes != 0;
}

} // namespace

origin_status_code get_origin_status(const server_res_store& store) {
    switch (store.origin_resource()->get_dispatch_state()) {
    case p2sp_resource::DISPATCHED: return origin_connecting;
    case p2sp_resource::DOWNLOADING: return origin_downloading;
    case p2sp_resource::FAILED: return origin_failed;
    default: return origin_idle;
    }
}

search_status get_search_status(const task_information& info, const server_res_store& store,
                                const source_modules& modules, const res_gather& gather,
                                const p2s_res_searcher* searcher) {
    search_status result;
    // A hub answer outranks the state of the search. With neither an answer nor a searcher, the
    // status keeps its initial no_searcher.
    if (gather.has_hub_info())
        result.status = search_status::found;
    else if (searcher)
        result.status = searcher->is_query_done() ? search_status::done : search_status::searching;
    result.source_count = static_cast<std::int32_t>(modules.sources().size());
    // The store counts the origin too, hence the 1 taken off: two peer sources and three servers,
    // one of them the origin, give 2 + 3 - 1 = 4.
    if (runs(info)) result.source_count += static_cast<std::int32_t>(store.resources().size()) - 1;
    return result;
}

std::vector<pipe_info> get_pipe_info(const task_information& info, const server_res_store& store,
                                     const source_modules& modules) {
    std::vector<pipe_info> entries;
    if (!runs(info)) return entries;
    for (const com_ptr<server_resource>& server : store.resources())
        entries.push_back(to_pipe_info(info.resources.get(server->info_index())));
    const std::vector<pipe_info> others = modules.sources();
    entries.insert(entries.end(), others.begin(), others.end());
    return entries;
}

pipe_info to_pipe_info(const resource_entry& figures) {
    pipe_info entry{.state = figures.state,
                    .received_bytes = figures.received_bytes,
                    .connection_peak = figures.connection_peak};
    // copy writes no terminating null and returns how many characters it wrote, so readers must go
    // by url_length. A URL longer than the array is cut at its size.
    entry.url_length = static_cast<std::uint32_t>(figures.url.copy(entry.url, sizeof entry.url));
    return entry;
}

source_statistics get_source_statistics(const server_res_store& store, source_statistics statistics) {
    const auto [delivering, bytes] = store.sum_figures();
    statistics.server_count = static_cast<std::uint8_t>(store.resources().size());
    statistics.delivering_server_count = static_cast<std::uint8_t>(delivering);
    statistics.server_bytes = bytes;
    // The total comes in with the peers' bytes and has the servers' added: 500 from peers and 200
    // from servers make 700. Passing in a result of this function would count the servers twice.
    statistics.total_bytes += bytes;
    return statistics;
}

task_statistics get_statistics(const server_res_store& store, const source_modules& modules) {
    task_statistics statistics = modules.statistics();
    statistics.origin_bytes = store.origin_resource()->received_bytes();
    statistics.server_bytes = store.sum_figures().bytes;
    return statistics;
}

resource_info_ex::totals get_byte_totals(const task_information& info, const source_modules& modules) {
    resource_info_ex::totals sum = info.resources.get_totals();
    sum += modules.totals();
    return sum;
}

void write_final_statistics(error_info& result, resource_mode mode, bool has_hub_info,
                            const server_resource& origin,
                            const std::vector<com_ptr<IResource>>& dispatched) {
    // Class and detail are filled in separately, and each only while unset, so a more exact reason
    // given earlier in the run stays.
    if (result.failure_class == no_failure_class)
        result.failure_class = origin.received_bytes() != 0 ? failure_after_data : failure_before_data;
    if (result.result_detail != no_result_detail) return;
    // A single dispatched resource is taken for the origin alone, so the detail then tells why no
    // other source joined it.
    if (dispatched.size() == 1)
        result.result_detail = has_hub_info ? detail_hub_found_none : origin_only_detail(mode);
    else
        result.result_detail =
            std::ranges::any_of(dispatched, has_delivered) ? detail_some_delivered : detail_none_delivered;
}

result_detail_code origin_only_detail(resource_mode mode) {
    return mode == resource_mode::origin_only ? detail_origin_only : detail_no_hub_result;
}

} // namespace ferrant
