/*
 * Checks that a name can be claimed by one process at a time, and that the claim ends with its
 * handle or with its owner, however that dies. The competitors are forked processes which report
 * single characters through pipes and then block on their input, holding their claims until they
 * are killed. Both ends therefore have to keep the same order of reads and writes, or the test
 * hangs.
 */
#include "platform/ipc/named_mutex.h"

#include "platform/error.h"
#include "platform/process/start_program.h"
#include "support/environment.h"

#include <algorithm>
#include <csignal>
#include <functional>
#include <gtest/gtest.h>
#include <list>
#include <string>
#include <sys/wait.h>
#include <unistd.h>
#include <vector>

namespace {

using namespace platform;

constexpr const char* name = "only one/{A-B}";

// Runs `body` in a forked process, whose standard input and output lead here. It is killed with this object.
class other_process {
public:
    explicit other_process(const std::function<void()>& body) {
        int input[2], output[2];
        if (pipe(input) != 0 || pipe(output) != 0) std::abort();
        process_ = fork();
        if (process_ == 0) {
            dup2(input[0], STDIN_FILENO);
            dup2(output[1], STDOUT_FILENO);
            // Standard input and output are copies by now. If the child kept the other ends, it
            // would hold its own input open and never see it end.
            for (const int end : {input[0], input[1], output[0], output[1]}) ::close(end);
            body();
            // The child is a copy of the whole test program and must not return into it, where it
            // would go on with the remaining tests.
            _exit(0);
        }
        ::close(input[0]);
        ::close(output[1]);
        input_ = input[1];
        output_ = output[0];
    }
    other_process(const other_process&) = delete;
    ~other_process() {
        // Waiting after the kill makes sure that the process has ended when the destructor
        // returns. The tests claim its name right afterwards.
        kill(process_, SIGKILL);
        waitpid(process_, nullptr, 0);
        ::close(input_);
        ::close(output_);
    }

    pid_t id() const { return process_; }
    void write(char c) const { EXPECT_EQ(::write(input_, &c, 1), 1); }
    char read() const { // returns 0 if it has ended
        char c = 0;
        return ::read(output_, &c, 1) == 1 ? c : '\0';
    }

private:
    pid_t process_;
    int input_, output_;
};

char read_input() {
    char c = 0;
    return read(STDIN_FILENO, &c, 1) == 1 ? c : '\0';
}

void write_output(char c) {
    if (write(STDOUT_FILENO, &c, 1) != 1) _exit(1);
}

TEST(claimed_name, has_one_owner_when_many_start_at_once) {
    // The processes can be neither copied nor moved, so they are built in place in a list, which
    // never moves its elements as a vector would.
    std::list<other_process> processes;
    for (int i = 0; i < 20; ++i)
        processes.emplace_back([] {
            // Each process waits here until all have been started, so that they compete for the
            // name. The second read keeps the winner alive, and with it the claim.
            read_input();
            const unique_handle claim = claim_name(name);
            write_output(claim ? 'y' : last_error() == already_exists ? 'n' : '?');
            read_input();
        });
    for (const other_process& process : processes) process.write('s');
    std::string results;
    for (const other_process& process : processes) results += process.read();
    std::ranges::sort(results);
    // Sorting makes the result independent of who won: 19 refusals and one owner. A '?' would
    // stand for a failure with some other error.
    EXPECT_EQ(results, std::string(19, 'n') + 'y');
    EXPECT_FALSE(claim_name(name));
    const std::int32_t owner = owner_of_name(name);
    EXPECT_TRUE(std::ranges::any_of(processes, [&](const auto& process) { return process.id() == owner; }));
    EXPECT_TRUE(claim_name("another"));

    processes.clear(); // kills the owner
    EXPECT_EQ(owner_of_name(name), 0);
    unique_handle own = claim_name(name);
    EXPECT_TRUE(own);
    EXPECT_EQ(owner_of_name(name), 0); // which is no other process
    EXPECT_FALSE(claim_name(name));
    EXPECT_EQ(last_error(), already_exists);
    own.reset();
    EXPECT_TRUE(claim_name(name));
}

TEST(claimed_name, passes_neither_to_a_child_nor_to_a_program_that_replaces_the_owner) {
    const std::function<void()> ways_to_live_on[] = {
        [] {
            // The first process kills itself after forking. Its child waits until it has another
            // parent, so the owner is surely dead when it writes 'y'.
            const pid_t owner = getpid();
            if (fork() != 0) raise(SIGKILL);
            while (getppid() == owner) usleep(1000);
            write_output('y');
            read_input();
        },
        [] { replace_this_program("sh", std::vector<std::string>{"-c", "echo y; read line"}); },
    };
    for (const auto& live_on : ways_to_live_on) {
        const other_process survivor([&] {
            const unique_handle claim = claim_name(name);
            if (claim) live_on();
        });
        // From here on the owner is gone or replaced by the shell, while the survivor still waits
        // for input. If it had inherited the claim, the name would still be taken below. A 0 would
        // mean that it never got the claim.
        EXPECT_EQ(survivor.read(), 'y');
        EXPECT_TRUE(claim_name(name));
    }
}

TEST(claimed_name, belongs_to_one_data_folder) {
    const other_process other([] {
        // The variable is changed only in the forked process, so the two use different folders and
        // can own the same name at once.
        const environment other_folder({"XDG_CONFIG_HOME"},
                                       {{"XDG_CONFIG_HOME", std::getenv("HOME") + std::string("/other")}});
        const unique_handle claim = claim_name(name);
        write_output(claim ? 'y' : 'n');
        read_input();
    });
    EXPECT_EQ(other.read(), 'y');
    EXPECT_TRUE(claim_name(name));
}

} // namespace
