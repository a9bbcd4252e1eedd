#pragma once

#include <csignal>
#include <fcntl.h>
#include <spawn.h>
#include <stdexcept>
#include <string>
#include <sys/wait.h>
#include <unistd.h>
#include <utility>
#include <vector>

// A program as the desktop starts it. It is killed with this object if it still runs.
class started_program {
public:
    // Runs the command through env(1), so it may begin with changes to the environment. Standard error goes
    // to the end of the file.
    started_program(std::vector<std::string> command, const std::string& errors) {
        command.insert(command.begin(), "env");
        std::vector<char*> arguments;
        for (std::string& word : command) arguments.push_back(word.data());
        arguments.push_back(nullptr);
        posix_spawn_file_actions_t files;
        posix_spawn_file_actions_init(&files);
        posix_spawn_file_actions_addopen(&files, STDERR_FILENO, errors.c_str(), O_WRONLY | O_CREAT | O_APPEND,
                                         0600);
        const int error = posix_spawnp(&process_, "env", &files, nullptr, arguments.data(), environ);
        posix_spawn_file_actions_destroy(&files);
        if (error != 0) throw std::runtime_error("the program does not start");
    }
    started_program(started_program&& other) noexcept : process_(std::exchange(other.process_, 0)) {}
    started_program& operator=(started_program&& other) noexcept {
        std::swap(process_, other.process_);
        return *this;
    }
    ~started_program() {
        if (process_ != 0) end(SIGKILL);
    }

    pid_t process() const { return process_; }
    bool runs() const {
        siginfo_t ended{};
        return waitid(P_PID, static_cast<id_t>(process_), &ended, WEXITED | WNOHANG | WNOWAIT) == 0 &&
               ended.si_pid == 0;
    }

    // Waits for its end. Returns the exit code, or 128 and more if a signal has ended it.
    int wait() {
        int status = 0;
        waitpid(std::exchange(process_, 0), &status, 0);
        return WIFEXITED(status) ? WEXITSTATUS(status) : 128 + WTERMSIG(status);
    }
    int end(int signal) {
        kill(process_, signal);
        return wait();
    }

private:
    pid_t process_ = 0;
};
