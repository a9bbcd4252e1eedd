#include "client/start/run.h"

#include "client/engine/update_check.h"
#include "client/start/command_line.h"
#include "client/window/main_window.h"
#include "platform/process/module.h"
#include "platform/process/start_program.h"

#include <iostream>

namespace client {

exit_code Run(application& gui, program& norvek, std::string_view arguments) {
    constexpr std::uint32_t desktop_start_time = 15'000;
    const start_kind kind = ParseCommandLine(arguments);
    norvek.statistics.count.start_kind = kind.name;
    norvek.statistics.ReportOpenType();
    if (kind.waits && !gui.wait(desktop_start_time)) return quit_by_request;

    CQuickmereDlg window(norvek);
    QObject::connect(&gui, &application::quit_requested, &window, &CQuickmereDlg::quit);
    if (kind.shows_package)
        window.show_package_wizard();
    else if (is_restart(arguments))
        window.log_in_by_hand(); // it has restarted for that, and may have failed to forget the password
    else
        window.AutoLogin();
    start_update_check(norvek.service.services().update_control.get(), window.handle());
    while (!norvek.ended) gui.exec(); // exec forgets an end that was asked for before it
    return *norvek.ended;
}

void RestartSelf() {
    const std::string argument(restart_argument);
    platform::replace_this_program(platform::program_path(), {&argument, 1});
    std::cerr << "Norvek cannot start itself again." << std::endl;
}

} // namespace client
