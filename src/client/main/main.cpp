#include "client/start/command_line.h"
#include "client/start/exit_guard.h"
#include "client/start/installation.h"
#include "client/start/run.h"
#include "client/start/single_instance.h"
#include "client/start/start_failure.h"
#include "client/text/locale.h"
#include "platform/process/quit_request.h"

#include <iostream>

namespace client {
namespace {

struct program_end {
    exit_code code;
    bool restarts = false;
};

// Runs the program with its host, and returns when both have ended.
exit_code run_with_host(application& gui, program& norvek, std::string_view arguments) {
    if (const load_error error = norvek.service.Init(); error != load_error::none)
        throw start_failure(std::string(describe(error)));
    if (!norvek.service.GetSyncEngine())
        std::cerr << "Norvek cannot sync: Halvesta.dll is missing or fails." << std::endl;
    norvek.settings.Load();
    norvek.observer->EnableTaskbarTips = norvek.settings.EnableTaskbarTips;
    norvek.statistics.ReportPreviousSession();

    const exit_code code = Run(gui, norvek, arguments);
    norvek.settings.Save();
    norvek.service.Uninit();
    return code;
}

program_end start(int count, char** arguments) {
    const std::string tail = join_arguments({arguments, static_cast<std::size_t>(count)});
    if (!CLocaleModule::Instance().Load(0)) throw start_failure("there is no Locales/zh-CN.dll beside it");
    RegisterCrashHandler();
    if (ParseCommandLine(tail).ends_older) end_older_program();
    const single_instance instance(tail);
    if (!instance.is_first()) {
        show_running_program();
        return {quit_by_request};
    }
    DeleteOldOverlayCopies();

    const platform::unique_handle quit_request = platform::create_quit_request();
    application gui(count, arguments, quit_request.get());
    const exit_guard guard;
    program norvek;
    const exit_code code = run_with_host(gui, norvek, tail);
    return {code, norvek.RestartOnExit};
}

} // namespace
} // namespace client

int main(int count, char** arguments) {
    try {
        const client::program_end end = client::start(count, arguments);
        if (end.restarts) client::RestartSelf();
        return end.code;
    } catch (const client::start_failure& failure) {
        std::cerr << "Norvek cannot start: " << failure.what() << '.' << std::endl;
        return client::cannot_start;
    }
}
