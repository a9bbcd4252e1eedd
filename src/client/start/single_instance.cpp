#include "client/start/single_instance.h"

#include "client/machine/machine_id.h"
#include "client/messages.h"
#include "client/shell/activation.h"
#include "client/start/command_line.h"
#include "client/start/start_failure.h"
#include "interfaces/desktop/main_window.h"
#include "platform/error.h"
#include "platform/ipc/named_mutex.h"
#include "platform/process/running_program.h"
#include "platform/threads/wait.h"

#include <iostream>

namespace client {
namespace {

using platform::window_name;

// Returns no handle while another process has the name.
platform::unique_handle claim(std::string_view name) {
    platform::unique_handle claimed = platform::claim_name(name);
    if (!claimed && platform::last_error() != platform::already_exists)
        throw start_failure("its folder for data cannot be written");
    return claimed;
}

// Returns the id of the process that runs the user's Norvek, or 0.
std::int32_t running_program() {
    const std::int32_t process = platform::owner_of_name(BuildMutexName());
    return process != 0 ? process : platform::owner_of_window(window_name::title, main_window_name);
}

} // namespace

// The name depends on the network adapters, so a Norvek that started before they changed has another. Its
// window is found all the same.
single_instance::single_instance(std::string_view arguments)
    : name_(claim(BuildMutexName())),
      is_first_(is_restart(arguments) ||
                (name_ && !platform::is_window_open(window_name::title, main_window_name))) {}

// Only one of several new programs asks it, and only once, because a second request would cut its end short.
// Without its window it has not started yet, or is ending already.
void end_older_program() {
    const std::int32_t older = running_program();
    if (!platform::runs_other_files(older)) return;
    std::cerr << "This Norvek takes the place of the one that is running." << std::endl;
    constexpr std::uint32_t period = 50;
    for (platform::unique_handle request; running_program() == older; platform::sleep(period)) {
        if (request || !platform::is_window_open(window_name::title, main_window_name)) continue;
        request = claim("Norvek quit request");
        if (request) platform::request_quit(older);
    }
}

void show_running_program() {
    platform::send_window_message(window_name::title, main_window_name,
                                  {.number = started_again, .record = take_activation_token()});
}

} // namespace client
