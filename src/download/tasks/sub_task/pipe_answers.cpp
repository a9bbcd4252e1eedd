/*
 * Serves a pipe by writing the wanted object through an address that arrives as an integer, and
 * sets the pipe reading once its file's size is settled.
 */
#include "download/tasks/sub_task/pipe_answers.h"

#include "download/pipes/pipe_messages.h"

namespace ferrant {
namespace {

// The cast checks nothing: T must be exactly what the sender of that message type points to.
template <class T>
T& object_as(std::intptr_t object) {
    return *reinterpret_cast<T*>(object);
}

} // namespace

void supply_pipe(std::uint32_t type, std::intptr_t object, const pipe_supplies& supplies) {
    const auto& [channel, limiter, output] = supplies;
    switch (type) {
    // Limiter and channel go out as plain pointers that carry no reference. The interfaces below
    // are detached from a com_ptr, so the receiver owns a reference and must release it.
    case message_get_limiter: object_as<speed_limit_interface*>(object) = limiter; break;
    case message_get_channel: object_as<task_event_channel*>(object) = &channel; break;
    case message_get_connect_info: object_as<IConnectInfo*>(object) = com_ptr(channel.get()).detach(); break;
    case message_get_speed_limit:
        object_as<ISpeedLimit*>(object) = limiter ? com_ptr(limiter->get()).detach() : nullptr;
        break;
    case message_get_output: object_as<IDataOutput*>(object) = com_ptr(output).detach(); break;
    }
}

void let_pipe_read(server_pipe& pipe, std::uint64_t file_size) {
    pipe.resource().set_dispatch_state(p2sp_resource::DOWNLOADING);
    // A server without range support can send only the whole file, so the pipe gets one range from
    // byte 0: up to 1000 for a size of 1000, or open-ended for 0.
    if (pipe.resource().supports_ranges())
        pipe.start_reading();
    else
        pipe.replace_ranges(range(0, file_size != 0 ? file_size : range::open));
}

} // namespace ferrant
