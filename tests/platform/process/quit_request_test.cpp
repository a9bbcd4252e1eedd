#include "platform/process/quit_request.h"

#include "platform/threads/wait.h"

#include <csignal>
#include <gtest/gtest.h>

namespace {

using platform::wait_status;

TEST(quit_request, is_taken_by_a_wait_instead_of_ending_the_program) {
    const platform::unique_handle request = platform::create_quit_request();
    EXPECT_EQ(platform::wait(request.get(), 0), wait_status::timed_out);
    for (const int signal : {SIGINT, SIGTERM, SIGHUP}) {
        raise(signal);
        EXPECT_EQ(platform::wait(request.get()), wait_status::signalled);
        EXPECT_EQ(platform::wait(request.get(), 0), wait_status::timed_out);
    }
}

} // namespace
