#include "platform/process/start_program.h"

#include "platform/error.h"
#include "support/scratch_folder.h"

#include <cerrno>
#include <csignal>
#include <fcntl.h>
#include <fstream>
#include <gmock/gmock.h>
#include <poll.h>
#include <sys/wait.h>
#include <unistd.h>

namespace {

using namespace platform;

using arguments = std::vector<std::string>;

constexpr std::uint32_t long_enough = 60'000;

// Opens a FIFO, which the programs of a test write to, and returns all text up to the last writer's end.
class fifo {
public:
    explicit fifo(const std::filesystem::path& path) {
        if (mkfifo(path.c_str(), 0600) != 0) std::abort();
        file_ = open(path.c_str(), O_RDONLY | O_NONBLOCK | O_CLOEXEC);
    }
    ~fifo() { ::close(file_); }

    std::string read_to_end() const {
        std::string text;
        for (char c;;) {
            pollfd watched{file_, POLLIN, 0};
            if (poll(&watched, 1, long_enough) != 1) return text + " and still writing";
            if (read(file_, &c, 1) != 1) return text;
            text += c;
        }
    }

private:
    int file_;
};

// Gives this process what no other program may get: an open file, and blocked and ignored signals.
class burdened_process {
public:
    burdened_process() {
        sigset_t signals;
        sigemptyset(&signals);
        sigaddset(&signals, SIGTERM);
        pthread_sigmask(SIG_BLOCK, &signals, &blocked_);
    }
    ~burdened_process() {
        ::close(file_);
        std::signal(SIGPIPE, old_handler_);
        pthread_sigmask(SIG_SETMASK, &blocked_, nullptr);
    }

private:
    const int file_ = open("/dev/null", O_RDONLY); // inherited, as another library may have opened it
    const sighandler_t old_handler_ = std::signal(SIGPIPE, SIG_IGN);
    sigset_t blocked_;
};

// A script for bash, which unlike sh unblocks no signal. It writes which of the signals 1 to 16 are blocked
// and ignored, and its open files, among which would be any pipe that it makes for a command.
const std::string show_burden =
    R"(sed -nE 's/^Sig(Blk|Ign).*(....)$/\2/p' /proc/self/status; ls -m /proc/$$/fd; :)";
const std::string no_burden = "0000\n0000\n0, 1, 2\n";

TEST(run_program, passes_its_arguments_unchanged_and_returns_output_and_exit_code) {
    const arguments given{"-c", "printf '%s|' \"$@\"; exit 7", "sh", "a b", "\"$HOME\" %s '", "", "中\n"};
    for (const char* const shell : {"sh", "Z:\\bin\\sh"}) {
        const auto result = run_program(shell, given, long_enough);
        ASSERT_TRUE(result);
        EXPECT_EQ(result->output, "a b|\"$HOME\" %s '||中\n|");
        EXPECT_EQ(result->exit_code, 7);
    }
    EXPECT_EQ(run_program("sh", arguments{"-c", "kill -9 $$"}, long_enough)->exit_code, 128 + SIGKILL);
}

TEST(run_program, ends_with_the_program_whatever_becomes_of_the_output) {
    const auto endless =
        run_program("sh", arguments{"-c", "head -c 1000000 /dev/zero; echo >&2"}, long_enough);
    ASSERT_TRUE(endless);
    EXPECT_EQ(endless->output, std::string(64 * 1024, '\0'));
    EXPECT_EQ(endless->exit_code, 0);

    const auto inherited = run_program("sh", arguments{"-c", "sleep 100 & echo $!"}, long_enough);
    ASSERT_TRUE(inherited);
    EXPECT_EQ(kill(std::stoi(inherited->output), SIGKILL), 0);
}

TEST(run_program, kills_all_that_the_program_has_started_when_time_is_up) {
    const scratch_folder folder;
    const fifo output(folder.native() / "fifo");
    const std::string script = "exec >" + (folder.native() / "fifo").string() + "; sleep 1000 & yes >&3";
    EXPECT_FALSE(run_program("sh", arguments{"-c", "exec 3>&1; " + script}, 500));
    EXPECT_EQ(last_error(), operation_aborted);
    std::ofstream(folder.native() / "fifo"); // a writer, in case the time was up before there was one
    EXPECT_EQ(output.read_to_end(), "");
}

TEST(start_program, gives_the_program_none_of_our_files_and_signal_settings) {
    const burdened_process burden;
    const auto result = run_program("bash", arguments{"-c", show_burden}, long_enough);
    ASSERT_TRUE(result);
    EXPECT_EQ(result->output, no_burden);

    const scratch_folder folder;
    const fifo output(folder.native() / "fifo");
    const std::string script = "(" + show_burden + ") >" + (folder.native() / "fifo").string();
    ASSERT_TRUE(start_program("bash", arguments{"-c", script}));
    EXPECT_EQ(output.read_to_end(), no_burden);
    EXPECT_EQ(waitpid(-1, nullptr, WNOHANG), -1) << "a child is left to be reaped";
    EXPECT_EQ(errno, ECHILD);
}

TEST(start_program, fails_for_a_program_that_cannot_be_started) {
    const scratch_folder folder;
    folder.write("text", "no program");
    for (const std::string& program : {std::string("no-such-program"), std::string(), folder.path("missing"),
                                       folder.path("text"), folder.path("missing\\a")}) {
        EXPECT_FALSE(start_program(program, {})) << program;
        EXPECT_FALSE(run_program(program, {}, long_enough)) << program;
        replace_this_program(program, {});
    }
    EXPECT_FALSE(start_program("true", arguments{std::string("a\0b", 3)}));
}

TEST(replace_this_program, keeps_the_process_without_its_burden) {
    const scratch_folder folder;
    const std::string file = (folder.native() / "output").string();
    const pid_t child = fork();
    if (child == 0) {
        // These stay ignored if the tests run under nohup or in the background.
        for (const int signal : {SIGHUP, SIGINT, SIGQUIT}) std::signal(signal, SIG_DFL);
        const burdened_process burden;
        replace_this_program("bash", arguments{"-c", "(echo $$; " + show_burden + ") >" + file});
        _exit(1);
    }
    int status;
    ASSERT_EQ(waitpid(child, &status, 0), child);
    EXPECT_EQ(status, 0);
    EXPECT_EQ(content_on_disk(file), std::to_string(child) + '\n' + no_burden);
}

} // namespace
