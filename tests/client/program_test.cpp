/*
 * Runs the built program as a process against a storage service, and judges it by its exit code,
 * its error output and what it leaves in the user's profile. The fixture installs it in a scratch
 * folder and points the environment to scratch data, so that test and program share one profile.
 * Most of the work is done by three helpers: store_account prepares an account, log_in starts the
 * program and waits for the flag in the profile, and syncs proves that files travel.
 */
#include "client/program.h"
#include "client/start/command_line.h"
#include "platform/settings/profile.h"
#include "plugin_support/files/folders.h"
#include "shell/common/user_profile.h"
#include "started_program.h"
#include "support/environment.h"
#include "support/storage_service.h"

#include <algorithm>
#include <fstream>
#include <functional>
#include <gmock/gmock.h>
#include <sys/stat.h>
#include <thread>

namespace {

namespace fs = std::filesystem;
using testing::HasSubstr;
using testing::Not;
using words = std::vector<std::string>;

// Looks before it sleeps, so a condition that holds already costs no time. It gives up after
// 12,000 pauses of 5 ms, which is a minute or more.
bool wait_until(const std::function<bool()>& condition) {
    for (int tries = 0; !condition(); ++tries) {
        if (tries == 12'000) return false;
        std::this_thread::sleep_for(std::chrono::milliseconds(5));
    }
    return true;
}

// Returns true once SIGTERM makes the process end in order.
bool handles_quit_request(pid_t process) {
    std::ifstream status("/proc/" + std::to_string(process) + "/status");
    for (std::string name; status >> name;) {
        std::uint64_t caught = 0;
        // SigCgt is a hexadecimal mask of the signals that have a handler, with bit n - 1 for
        // signal n. SIGTERM is 15, so its bit is 14, or 0x4000. Without such a process nothing can
        // be read, and the answer is false.
        if (name == "SigCgt:" && status >> std::hex >> caught) return caught >> (SIGTERM - 1) & 1;
    }
    return false;
}

// An installation of the program, and a user with an account on a storage service.
class norvek : public testing::Test {
protected:
    norvek() {
        const fs::path built = fs::read_symlink("/proc/self/exe").parent_path();
        // These two are real copies, so that the folder beside them is this installation with its
        // own settings. The libraries and folders are just linked.
        for (const char* const program : {"Norvek", "sync_driver"})
            fs::copy_file(built / program, installation_.native() / program);
        for (const auto& file : fs::directory_iterator(built)) // they look for the rest beside themselves
            if (file.is_directory() || file.path().extension() == ".dll" || file.path().extension() == ".so")
                fs::create_symlink(file, installation_.native() / file.path().filename());
        write_settings();
    }

    // The service's settings come first, so more has to bring its own section header.
    void write_settings(const std::string& more = {}) const {
        installation_.write("i18n_config.ini", service.client_settings() + more);
    }

    void install_updater(const std::string& script) const {
        installation_.write("Vantrel.exe", "#!/bin/sh\n" + script + '\n');
        permissions(installation_.native() / "Vantrel.exe", fs::perms::owner_all);
    }

    // Signs up, and leaves the account as a log-in window would.
    void store_account() const {
        // The driver inherits this test's environment, so what it keeps for the account is where
        // the program will look for it.
        running_program driver(path_of("sync_driver") + " --register anna secret " +
                               folder.native().string());
        driver.find_line("status\t0\t0");
        profile.SetUserAccount("anna");
    }

    // The words of command stand before the program's path and set its environment. With none of
    // them the program has no display.
    started_program start(const words& arguments = {}, words command = {"QT_QPA_PLATFORM=offscreen"}) const {
        command.push_back(path_of("Norvek"));
        command.insert(command.end(), arguments.begin(), arguments.end());
        return {std::move(command), errors_};
    }
    // Starts the program, and returns when it has logged in.
    started_program log_in(const words& arguments = {},
                           const words& command = {"QT_QPA_PLATFORM=offscreen"}) const {
        // Cleared first, or the flag of an earlier run would pass for the new log-in.
        profile.SetUserFlag("");
        started_program program = start(arguments, command);
        EXPECT_TRUE(wait_until([&] { return profile.IsUserFlagSet(); })) << errors();
        return program;
    }
    std::string errors() const { return content_on_disk(errors_); }

    // Returns true when another computer of the account gets a file that is made here.
    bool syncs() const {
        folder.write("new", "text");
        // Declared before the driver that uses it, so it is removed after that has gone. The
        // driver gets data folders of its own, as it plays another computer.
        const scratch_folder home;
        const running_program other(
            "env XDG_CONFIG_HOME=" + home.native().string() + " XDG_DATA_HOME=" + home.native().string() +
            " " + path_of("sync_driver") + " anna secret " + home.native().string() + "/sync");
        fs::create_directory(home.native() / "sync");
        return wait_until([&] { return content_on_disk(home.native() / "sync/new") == "text"; });
    }

    const storage_service service{"--may-switch"};
    const scratch_folder folder;

private:
    std::string path_of(const char* file) const { return installation_.native() / file; }

    const scratch_folder installation_, data_;
    const std::string errors_ = path_of("errors");
    // DISPLAY, WAYLAND_DISPLAY and QT_QPA_PLATFORM are named without a value, so that the desktop
    // on which the tests run does not reach the program.
    const environment settings_{
        {"XDG_CONFIG_HOME", "XDG_DATA_HOME", "DISPLAY", "WAYLAND_DISPLAY", "QT_QPA_PLATFORM",
         "DBUS_SESSION_BUS_ADDRESS", "LSAN_OPTIONS"},
        {{"XDG_CONFIG_HOME", data_.native()},
         {"XDG_DATA_HOME", data_.native()},
         {"DBUS_SESSION_BUS_ADDRESS", "disabled:"}, // or a display would get a bus of its own
         {"LSAN_OPTIONS", "suppressions=" LEAK_SUPPRESSIONS ":print_suppressions=0"}}};

protected:
    // Comes after settings_, because the profile has to be opened in the scratch folders. This
    // order is why there is a second protected part.
    const shell::user_profile profile = shell::user_profile::InitUserProfile();
};

TEST_F(norvek, logs_in_by_itself_and_syncs) {
    store_account();
    started_program program = log_in();
    EXPECT_TRUE(syncs());
    EXPECT_EQ(program.end(SIGTERM), 0);
    EXPECT_EQ(profile.GetUserFlag(), "N");
    EXPECT_EQ(profile.GetUserAccount(), "anna");
    // The program starts its own messages with its name, as the last test shows. Other output,
    // such as that of libraries, is let through.
    EXPECT_THAT(errors(), Not(HasSubstr("Norvek")));
}

// The engine then runs on the thread of the windows.
TEST_F(norvek, logs_in_in_ui_mode) {
    store_account();
    write_settings("[asyn_frame_i]\nrun_in_ui_thread_o=1\n");
    EXPECT_EQ(log_in().end(SIGINT), 0);
}

TEST_F(norvek, runs_once_however_often_it_is_started) {
    store_account();
    std::vector<started_program> programs;
    for (int i = 0; i < 20; ++i) programs.push_back(start());
    // Moves the programs that still run to the front and returns the rest, those that have ended.
    // When 19 have ended, programs.front() is the one that runs.
    const auto others = [&] { return std::ranges::partition(programs, &started_program::runs); };
    ASSERT_TRUE(wait_until([&] { return others().size() == 19; }));
    for (started_program& other : others()) EXPECT_EQ(other.wait(), 0);
    // Ends with 0 and not with cannot_start, so the program must look for a running one before it
    // opens a display.
    EXPECT_EQ(start({}, {}).wait(), 0); // without a display
    EXPECT_TRUE(wait_until([&] { return profile.IsUserFlagSet(); }));
    EXPECT_EQ(programs.front().end(SIGTERM), 0);
    EXPECT_THAT(errors(), Not(HasSubstr("Norvek")));
}

TEST_F(norvek, starts_again_after_it_was_killed) {
    store_account();
    // A process that dies of a signal is reported as 128 plus its number. Whatever the killed run
    // has left behind must not keep the next one from starting.
    EXPECT_EQ(log_in().end(SIGKILL), 128 + SIGKILL);
    EXPECT_EQ(log_in().end(SIGHUP), 0);
}

TEST_F(norvek, can_be_ended_while_it_waits_for_the_desktop) {
    started_program program = start({"quickmere_auto_startup"});
    // Before the handler is installed, SIGTERM would simply kill the process, and end would give
    // 128 + 15 = 143 instead of 0.
    ASSERT_TRUE(wait_until([&] { return handles_quit_request(program.process()); }));
    EXPECT_EQ(program.end(SIGTERM), 0);
}

TEST_F(norvek, loses_nothing_when_its_display_vanishes) {
    store_account();
    running_program screen("Xvfb -displayfd 1 -nolisten tcp 2>/dev/null");
    const std::string display = "DISPLAY=:" + std::to_string(std::stoi(screen.find_line("")));
    started_program program = log_in({}, {display, "QT_QPA_PLATFORM=xcb"});
    screen.kill_now();
    // The process cannot go on without its X server and ends with 1. The next run shows that the
    // account has survived this.
    EXPECT_EQ(program.wait(), 1);
    started_program next = log_in();
    EXPECT_TRUE(syncs());
    EXPECT_EQ(next.end(SIGTERM), 0);
}

TEST_F(norvek, restarts_itself_when_the_service_wants_the_password_again) {
    store_account();
    service.set_switches("login error 10203 x1");
    started_program program = start();
    // The second run, in the same process, asks the user to log in.
    ASSERT_TRUE(wait_until([&] { return profile.GetUserAccount().empty(); }));
    EXPECT_EQ(program.end(SIGTERM), 0);
}

// It may have failed to forget the password, and would restart for ever.
TEST_F(norvek, logs_in_by_itself_only_if_it_has_not_restarted_itself) {
    store_account();
    // The argument alone makes the program drop the account, though the service has not refused
    // it. The flag would not be set here, so log_in cannot be used.
    started_program program = start({std::string(client::restart_argument)});
    ASSERT_TRUE(wait_until([&] { return profile.GetUserAccount().empty(); }));
    EXPECT_EQ(program.end(SIGTERM), 0);
}

// The updater installs when the program has ended.
TEST_F(norvek, makes_way_for_an_update_if_there_is_an_updater) {
    store_account();
    ASSERT_TRUE(platform::write_profile(plugin_support::get_app_data_dir(true, false) + "settings.ini",
                                        "UPDATER", "needinstall", "true"));
    // An update is waiting, but there is no updater yet, so the program has to work as usual.
    EXPECT_EQ(log_in().end(SIGTERM), 0);

    const std::string go = folder.native() / "go", installed = folder.native() / "installed";
    // The script blocks on this pipe until the test writes to it. If the program waited for its
    // updater, wait() below would not return. The file "installed" thus appears after the program
    // has ended.
    ASSERT_EQ(mkfifo(go.c_str(), 0600), 0);
    install_updater("read word <'" + go + "'; echo $word >'" + installed + "'");
    EXPECT_EQ(start().wait(), client::quit_by_close);
    std::ofstream(go) << "now\n";
    EXPECT_TRUE(wait_until([&] { return content_on_disk(installed) == "now\n"; }));
}

TEST_F(norvek, says_in_one_line_why_it_cannot_start) {
    // No other run exists here, so the missing display does matter, unlike in the test that starts
    // the program many times.
    EXPECT_EQ(start({}, {}).wait(), client::cannot_start);
    // Compares the whole output, so any further line, even from a library, would fail the test.
    EXPECT_EQ(errors(), "Norvek cannot start: there is no display that it can open.\n");
}

} // namespace
