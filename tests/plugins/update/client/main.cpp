// Stands in for the tray program: runs the host, and calls the update control as it reads from standard
// input. It prints what it learns.
#include "interfaces/servers/update_ctrl.h"
#include "platform/ipc/window.h"
#include "platform/text/text.h"
#include "platform/threads/clock.h"
#include "plugin_support/com/plugin_object.h"
#include "plugin_support/framework_client/frame_calls.h"
#include "plugin_support/host_access/running_host.h"
#include "support/ui_thread.h"

#include <iostream>
#include <sstream>

namespace {

// std::endl flushes each line, so a test that waits for it at the other end of a pipe gets it at
// once.
void say(const std::string& line) {
    std::cout << line << std::endl;
}

// Moves the clock on, so that timers fall due without a wait.
void skip(std::uint32_t milliseconds) {
    // The clock is changed on the frame's own thread, through a helper that is tied to the frame
    // only for this call.
    const auto calls = platform::make_object<plugin_support::frame_calls>();
    calls->set_frame(plugin_support::query_service<IAsynFrame>());
    calls->call([&] {
        platform::set_tick64(platform::tick64() + milliseconds);
        return S_OK;
    });
    calls->set_frame(nullptr);
}

// A command that is not known does nothing. An argument that is not a number makes "start" and
// "skip" throw.
void obey(IUpdateCtrl& control, const std::string& command, const std::string& argument) {
    if (command == "start") control.StartUpdate(static_cast<update_mode>(std::stoi(argument)));
    if (command == "skip") skip(std::stoul(argument));
    if (command == "folder") control.SetDataDirectory(platform::to_utf16(argument).c_str());
    if (command == "install") {
        // If the control leaves the number alone, the output shows -1, which is neither yes nor
        // no.
        std::int32_t started = -1;
        control.CheckPendingInstall(&started);
        say("installs " + std::to_string(started));
    }
}

} // namespace

// The main thread reads the input, while the window and each command belong to the thread of gui.
// The exit code is 1 if the host does not start and 2 if it has no update control.
int main() {
    ui_thread gui;
    platform::unique_handle window;
    gui.run([&] {
        window = platform::create_window("", "", [](const platform::window_message& message) {
            if (message.number == platform::close_window) say("is asked to close");
        });
    });
    plugin_support::running_host host;
    if (host.start() != plugin_support::load_error::none) return 1;
    {
        const auto control = plugin_support::query_service<IUpdateCtrl>();
        if (!control) return 2;
        control->SetMainWindow(static_cast<std::intptr_t>(window.get()));
        // Tests wait for this line, so the window must be set before it.
        say("runs");
        for (std::string line; std::getline(std::cin, line) && line != "end";) {
            std::istringstream words(line);
            std::string command, argument;
            words >> command;
            // The argument is the rest of the line, so a folder may have blanks in its name.
            std::getline(words >> std::ws, argument);
            gui.run([&] { obey(*control, command, argument); });
        }
    }
    host.stop();
    gui.run([&] { window.reset(); }); // after the messages that are queued
    say("ends");
}
