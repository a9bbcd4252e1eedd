#include "platform/process/start_program.h"

#include "platform/error.h"
#include "platform/files/path.h"
#include "platform/internal/descriptor.h"
#include "platform/internal/errno_table.h"
#include "platform/threads/internal/real_duration.h"

#include <algorithm>
#include <array>
#include <cerrno>
#include <chrono>
#include <csignal>
#include <fcntl.h>
#include <linux/close_range.h>
#include <poll.h>
#include <spawn.h>
#include <sys/syscall.h>
#include <sys/wait.h>
#include <vector>

namespace platform {
namespace {

using clock = std::chrono::steady_clock;

constexpr std::size_t max_output = 64 * 1024;

// A program's Linux path, or its bare name, and its arguments in the form that the kernel wants.
class command_line {
public:
    command_line(std::string_view program, std::span<const std::string> arguments) {
        const bool is_path = program.find_first_of("\\/:") != program.npos;
        const auto has_null = [](std::string_view text) { return text.find('\0') != text.npos; };
        if (has_null(program) || std::ranges::any_of(arguments, has_null)) {
            set_last_error(invalid_parameter);
            return;
        }
        auto name = is_path ? native_path(program) : std::string(program);
        if (!name) return;
        texts_.push_back(std::move(*name));
        texts_.insert(texts_.end(), arguments.begin(), arguments.end());
        for (std::string& text : texts_) pointers_.push_back(text.data());
        pointers_.push_back(nullptr);
    }

    explicit operator bool() const { return !pointers_.empty(); } // if not, last_error() has the reason
    const char* program() const { return pointers_.front(); }
    char* const* arguments() const { return pointers_.data(); }

private:
    std::vector<std::string> texts_;
    std::vector<char*> pointers_;
};

// How a program starts: in a session of its own, so that it survives our terminal, with all signals as new,
// and with no descriptors but its standard input and output.
class spawn_settings {
public:
    explicit spawn_settings(int output = -1) {
        posix_spawnattr_init(&attributes_);
        sigset_t signals;
        sigemptyset(&signals);
        posix_spawnattr_setsigmask(&attributes_, &signals);
        sigfillset(&signals);
        posix_spawnattr_setsigdefault(&attributes_, &signals);
        posix_spawnattr_setflags(&attributes_,
                                 POSIX_SPAWN_SETSID | POSIX_SPAWN_SETSIGMASK | POSIX_SPAWN_SETSIGDEF);

        posix_spawn_file_actions_init(&files_);
        if (output >= 0) posix_spawn_file_actions_adddup2(&files_, output, STDOUT_FILENO);
        for (const int standard : {STDIN_FILENO, STDOUT_FILENO, STDERR_FILENO})
            if (standard != STDOUT_FILENO || output < 0)
                posix_spawn_file_actions_addopen(&files_, standard, "/dev/null", O_RDWR, 0);
        posix_spawn_file_actions_addclosefrom_np(&files_, STDERR_FILENO + 1);
    }
    spawn_settings(const spawn_settings&) = delete;
    spawn_settings& operator=(const spawn_settings&) = delete;
    ~spawn_settings() {
        posix_spawn_file_actions_destroy(&files_);
        posix_spawnattr_destroy(&attributes_);
    }

    // Returns 0, or the errno value of the failure.
    int spawn(const command_line& command, pid_t& process) const {
        return posix_spawnp(&process, command.program(), &files_, &attributes_, command.arguments(), environ);
    }

private:
    posix_spawnattr_t attributes_;
    posix_spawn_file_actions_t files_;
};

// Returns the status with which a child process has ended.
int reap(pid_t process) {
    int status = 0;
    while (waitpid(process, &status, 0) < 0 && errno == EINTR) {
    }
    return status;
}

// Collects the output until the program has ended. What it has started may still hold the pipe then. Returns
// false if `end` comes first.
bool read_to_end(int output, int running, clock::time_point end, std::string& text) {
    std::array<pollfd, 2> watched{{{output, POLLIN, 0}, {running, POLLIN, 0}}};
    while (clock::now() < end) {
        const auto left = std::chrono::ceil<std::chrono::milliseconds>(end - clock::now());
        if (poll(watched.data(), watched.size(), static_cast<int>(left.count())) <= 0) continue;
        std::array<char, 4096> buffer;
        const ssize_t size = read(output, buffer.data(), buffer.size());
        if (size == 0) watched[0].fd = -1;
        if (size > 0) text.append(buffer.data(), std::min<std::size_t>(size, max_output - text.size()));
        if (watched[1].revents && (size <= 0 || text.size() == max_output)) return true;
    }
    return false;
}

} // namespace

bool start_program(std::string_view program, std::span<const std::string> arguments) {
    const command_line command(program, arguments);
    if (!command) return false;
    const spawn_settings settings;
    // The program's parent ends at once, so that the system reaps the program and not we, or what replaces
    // us.
    const pid_t parent = fork();
    if (parent < 0) return fail_with_file_error();
    if (parent == 0) {
        pid_t process;
        _exit(settings.spawn(command, process));
    }
    const int status = reap(parent);
    return report(file_error(WIFEXITED(status) ? WEXITSTATUS(status) : EAGAIN));
}

std::optional<program_result> run_program(std::string_view program, std::span<const std::string> arguments,
                                          std::uint32_t milliseconds) {
    const auto end = clock::now() + real_duration(milliseconds);
    const command_line command(program, arguments);
    std::array<int, 2> pipe;
    if (!command) return std::nullopt;
    if (pipe2(pipe.data(), O_CLOEXEC) != 0) {
        fail_with_file_error();
        return std::nullopt;
    }
    const unique_descriptor output(pipe[0]);
    unique_descriptor input(pipe[1]);
    fcntl(output.get(), F_SETFL, O_NONBLOCK);
    pid_t process;
    if (!report(file_error(spawn_settings(input.get()).spawn(command, process)))) return std::nullopt;
    input = {};

    const unique_descriptor running(static_cast<int>(syscall(SYS_pidfd_open, process, 0)));
    program_result result;
    const bool has_ended = read_to_end(output.get(), running.get(), end, result.output);
    if (!has_ended) kill(-process, SIGKILL);
    const int status = reap(process);
    if (!has_ended) {
        set_last_error(operation_aborted);
        return std::nullopt;
    }
    result.exit_code = WIFSIGNALED(status) ? 128 + WTERMSIG(status) : WEXITSTATUS(status);
    return result;
}

void replace_this_program(std::string_view program, std::span<const std::string> arguments) {
    const command_line command(program, arguments);
    if (!command) return;
    close_range(STDERR_FILENO + 1, ~0U, CLOSE_RANGE_CLOEXEC);
    // Handlers are reset by the system. SIGHUP stays ignored under nohup.
    const auto pipe_handler = std::signal(SIGPIPE, SIG_DFL);
    sigset_t none, blocked;
    sigemptyset(&none);
    pthread_sigmask(SIG_SETMASK, &none, &blocked);
    execvp(command.program(), command.arguments());
    fail_with_file_error();
    pthread_sigmask(SIG_SETMASK, &blocked, nullptr);
    std::signal(SIGPIPE, pipe_handler);
}

} // namespace platform
