/*
 * Checks that a second start passes its activation token to the window of the program already
 * running, with a thread in the part of the second program.
 */
#include "client/start/single_instance.h"

#include "client/messages.h"
#include "interfaces/desktop/main_window.h"
#include "platform/threads/message_queue.h"
#include "platform/threads/wait.h"
#include "support/environment.h"

#include <gtest/gtest.h>
#include <thread>

namespace {

TEST(second_start, hands_the_token_of_its_click_to_the_running_program) {
    const environment token({"XDG_ACTIVATION_TOKEN"}, {{"XDG_ACTIVATION_TOKEN", "click"}});
    std::any received;
    const platform::unique_handle window =
        platform::create_window({}, main_window_name, [&](const platform::window_message& message) {
            if (message.number == client::started_again) received = message.record;
        });
    const std::jthread second(client::show_running_program);
    // Sleeps until the other thread's message has arrived. The window's function then runs inside
    // dispatch_messages on this thread, so the result can be read right after it.
    platform::wait(platform::current_message_queue());
    platform::dispatch_messages();
    EXPECT_EQ(std::any_cast<std::string>(received), "click");
}

} // namespace
