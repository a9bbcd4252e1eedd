#include "platform/process/quit_request.h"

#include "platform/threads/wait.h"

#include <csignal>
#include <gtest/gtest.h>

namespace {

using platform::wait_status;

TEST(quit_request, is_taken_by_a_wait_instead_of_ending_the_program) {
    std::signal(SIGHUP, SIG_DFL); // the tests themselves may run under nohup
    for (const int signal : {SIGINT, SIGTERM, SIGHUP}) {
        const platform::unique_handle request = platform::create_quit_request();
        EXPECT_EQ(platform::wait(request.get(), 0), wait_status::timed_out);
        raise(signal);
        raise(SIGHUP); // a closing terminal sends several
        EXPECT_EQ(platform::wait(request.get()), wait_status::signalled);
    }
}

TEST(quit_request, does_not_come_from_a_closing_terminal_under_nohup) {
    std::signal(SIGHUP, SIG_IGN);
    const platform::unique_handle request = platform::create_quit_request();
    raise(SIGHUP);
    EXPECT_EQ(platform::wait(request.get(), 0), wait_status::timed_out);
}

TEST(quit_request, ends_a_program_that_does_not_wait_when_it_comes_again) {
    const auto ask_twice = [] {
        const platform::unique_handle request = platform::create_quit_request();
        raise(SIGINT);
        raise(SIGTERM);
    };
    EXPECT_EXIT(ask_twice(), testing::KilledBySignal(SIGTERM), "");
}

} // namespace
