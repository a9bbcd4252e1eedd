#include "support/scratch_folder.h"

#include <array>
#include <csignal>
#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <gtest/gtest.h>
#include <string_view>
#include <sys/wait.h>
#include <unistd.h>
#include <utility>

namespace {

std::filesystem::path build_folder() {
    return std::filesystem::read_symlink("/proc/self/exe").parent_path();
}

// Norvek as it is started in a shell, with its output in a pipe.
class started_norvek {
public:
    explicit started_norvek(const std::filesystem::path& folder = build_folder()) {
        std::array<int, 2> ends;
        if (pipe(ends.data()) != 0) std::abort();
        const auto program = folder / "Norvek";
        process_ = fork();
        if (process_ == 0) {
            dup2(ends[1], STDOUT_FILENO);
            close(ends[0]);
            close(ends[1]);
            execl(program.c_str(), program.c_str(), nullptr);
            _exit(127);
        }
        close(ends[1]);
        output_ = fdopen(ends[0], "r");
    }
    started_norvek(const started_norvek&) = delete;
    started_norvek& operator=(const started_norvek&) = delete;
    ~started_norvek() {
        if (output_) std::fclose(output_);
        if (process_ > 0) end(SIGKILL);
    }

    bool prints(std::string_view text) {
        std::array<char, 256> line;
        while (std::fgets(line.data(), line.size(), output_))
            if (std::string_view(line.data()).find(text) != std::string_view::npos) return true;
        return false;
    }
    void stop_reading() { std::fclose(std::exchange(output_, nullptr)); }

    // Returns the exit status, as waitpid reports it.
    int end(int signal) {
        int status = 0;
        kill(process_, signal);
        waitpid(std::exchange(process_, 0), &status, 0);
        return status;
    }

private:
    pid_t process_ = 0;
    std::FILE* output_ = nullptr;
};

TEST(norvek, unloads_its_plugins_before_it_ends) {
    started_norvek norvek;
    ASSERT_TRUE(norvek.prints("loaded Halvesta.dll"));
    ASSERT_TRUE(
        norvek.prints("Missing: the update control\n")); // and not the engine, whose load may still fail
    ASSERT_TRUE(norvek.prints("runs. Ctrl-C ends it."));
    EXPECT_EQ(norvek.end(SIGINT), 0);
    EXPECT_TRUE(norvek.prints("unloaded Halvesta.dll"));
    EXPECT_TRUE(norvek.prints("unloaded Sibbet.dll"));
}

// A timer loads this plug-in, and in UI mode timers fire only while the main thread dispatches its messages.
TEST(norvek, runs_the_frame_in_ui_mode) {
    const scratch_folder folder;
    for (const char* const file :
         {"Norvek", "libplatform.so", "Yemmet.dll", "Pindrel.dll", "framework.dll", "Sibbet.dll"})
        copy_file(build_folder() / file, folder.native() / file);
    folder.write("i18n_config.ini", "[asyn_frame_i]\nrun_in_ui_thread_o=1\n");
    started_norvek norvek(folder.native());
    ASSERT_TRUE(norvek.prints("loaded Sibbet.dll"));
    EXPECT_EQ(norvek.end(SIGINT), 0);
    EXPECT_TRUE(norvek.prints("unloaded Sibbet.dll"));
}

TEST(norvek, shuts_down_cleanly_when_its_output_pipe_is_closed) {
    started_norvek norvek;
    ASSERT_TRUE(norvek.prints("loaded Sibbet.dll"));
    norvek.stop_reading();
    EXPECT_EQ(norvek.end(SIGTERM), 0);
}

} // namespace
