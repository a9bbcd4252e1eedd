#include "download/dispatcher/bridge/normal_connect_dispatch.h"

#include "download/dispatcher/dispatch_config.h"
#include "download/dispatcher/global/global_dispatcher.h"
#include "platform/debug_text.h"
#include "plugin_support/com/module_frame.h"

#include <utility>

namespace wendle {
namespace {

constexpr std::uint64_t min_bytes_per_pipe = 1 << 20;
constexpr std::uint32_t max_steps_without_work = 5;

// Removes a pipe that may not be tried again. With the last one the resource fails, which lets the task end.
void give_up(data_pipe_wrapper& pipe) {
    resource_wrapper& resource = pipe.resource();
    const bool was_last = resource.pipe_count() == 1;
    resource.remove_pipe_wrapper(pipe);
    if (!was_last) return;
    platform::write_debug_text("dispatcher: gave up on " + resource.host_name() + ", last error " +
                               std::to_string(pipe.last_error()));
    resource.resource().Abandon();
}

void remove_if_unused(data_pipe_wrapper& pipe) {
    if (!pipe.tl_connected() || !pipe.has_no_ranges()) return pipe.clear_idle_count();
    if (pipe.increment_idle_count() < max_steps_without_work || pipe.resource().pipe_count() == 1) return;
    pipe.close_to_idle(pipe_idle_cause::longtime_no_data);
    if (!pipe.removed()) pipe.resource().remove_pipe_wrapper(pipe);
}

// Leaves peers to the global dispatcher, which limits their connections.
void open_new(data_pipe_wrapper& pipe) {
    if (pipe.resource().is_server()) pipe.open();
}

void update_pipe(data_pipe_wrapper& pipe) {
    if (pipe.removed()) return;
    pipe.update_speeds();
    if (pipe.is_new())
        open_new(pipe);
    else if (pipe.state() != connect_state::idle)
        remove_if_unused(pipe);
    else if (pipe.retries_exhausted())
        give_up(pipe);
    else
        pipe.return_to_waiting();
}

// Returns how many pipes the resource should have at least. It gets more only once all of them have proved
// it.
std::uint64_t wanted_pipes(const resource_wrapper& resource, std::uint64_t missing, bool size_known) {
    const pipe_wrappers pipes = resource.pipes();
    if (pipes.empty()) return missing > 0 ? 1 : 0;
    const bool all_receive = std::ranges::all_of(pipes, &data_pipe_wrapper::is_receiving);
    return size_known && all_receive ? missing / min_bytes_per_pipe : 0;
}

// Returns true if the resource needs its first pipe, or if a further one would help.
bool may_add_pipe(const resource_wrapper& resource) {
    if (resource.pipe_count() == 0) return true;
    if (!plugin_support::module_frame) return false; // the global dispatcher has gone with the plug-in
    return resource.can_open_more() && global_dispatcher::instance().may_add_connection();
}

void open_pipes(resource_wrapper& resource, std::uint64_t wanted) {
    for (std::uint64_t count = resource.pipe_count(); count < wanted && may_add_pipe(resource); ++count) {
        const com_ptr<data_pipe_wrapper> pipe = resource.open_one_pipe();
        if (!pipe) return;
        open_new(*pipe);
    }
}

} // namespace

void normal_connect_dispatch::step(std::uint64_t missing, bool size_known) {
    for (const auto& resource : wrappers_.all_resource_wrappers()) {
        for (const auto& pipe : resource->pipes()) update_pipe(*pipe);
        open_pipes(*resource, wanted_pipes(*resource, missing, size_known));
    }
    needs_more_resources_ =
        std::cmp_less(wrappers_.resource_count(), dispatch_config::instance().max_res_count);
}

} // namespace wendle
