#include "client/start/single_instance.h"

#include "client/machine/machine_id.h"
#include "client/messages.h"
#include "client/shell/activation.h"
#include "client/start/command_line.h"
#include "client/start/start_failure.h"
#include "interfaces/desktop/main_window.h"
#include "platform/error.h"
#include "platform/ipc/named_mutex.h"

namespace client {
namespace {

using platform::window_name;

platform::unique_handle claim_program() {
    platform::unique_handle name = platform::claim_name(BuildMutexName());
    if (!name && platform::last_error() != platform::already_exists)
        throw start_failure("its folder for data cannot be written");
    return name;
}

} // namespace

// The name depends on the network adapters, so a Norvek that started before they changed has another. Its
// window is found all the same.
single_instance::single_instance(std::string_view arguments)
    : name_(claim_program()),
      is_first_(is_restart(arguments) ||
                (name_ && !platform::is_window_open(window_name::title, main_window_name))) {}

void show_running_program() {
    platform::send_window_message(window_name::title, main_window_name,
                                  {.number = started_again, .record = take_activation_token()});
}

} // namespace client
