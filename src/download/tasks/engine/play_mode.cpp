#include "download/tasks/engine/play_mode.h"

#include "interfaces/dispatcher/rix_control.h"
#include "plugin_support/host_access/setting.h"

namespace ferrant {
namespace {

void announce_switch(bool plays, const dispatcher_bridge& dispatcher, engine_owner& owner) {
    if (!plays) return owner.on_play_ended(play_end_reason::mode_changed);
    if (const auto control = com_ptr(dispatcher.get()).as<IRixControl>()) owner.on_play_started(*control);
}

} // namespace

void apply_requested_mode(const dispatcher_bridge& dispatcher, task_information& info,
                          task_parameters& parameters, engine_owner& owner) {
    const bool played = parameters.dispatch_mode == dispatch_mode_play;
    parameters.dispatch_mode = parameters.requested_dispatch_mode;
    const bool plays = parameters.dispatch_mode == dispatch_mode_play;
    dispatcher->SetDispatchMode(plays, true);
    if (plays == played) return;

    if (plays) info.is_play_requested = true;
    if (plugin_support::show_peer_id)
        info.channel.add_text(line_level::info,
                              plays ? "Switching to the play-while-downloading dispatch mode"
                                    : "Switching to the high-speed dispatch mode",
                              {});
    announce_switch(plays, dispatcher, owner);
}

void end_playing(exit_type type, task_parameters& parameters, engine_owner& owner) {
    if (std::exchange(parameters.dispatch_mode, 0) != dispatch_mode_play) return;
    owner.on_play_ended(type == EXIT_COMPLETED ? play_end_reason::completed
                        : type == EXIT_FAILED  ? play_end_reason::failed
                                               : play_end_reason::stopped);
}

} // namespace ferrant
