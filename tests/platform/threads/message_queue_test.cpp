#include "platform/threads/message_queue.h"

#include <gmock/gmock.h>
#include <thread>

namespace platform {
namespace {

using testing::ElementsAre;

bool has_messages() {
    return wait(current_message_queue(), 0) == wait_status::signalled;
}

TEST(message_queue, runs_the_messages_of_other_threads_in_order_on_its_owner) {
    constexpr int posters = 4, messages_each = 2000;
    const handle queue = current_message_queue();
    const unique_handle done = create_event(reset::manual);
    const std::uint32_t owner = current_thread_id();
    std::vector<int> next(posters);
    int left = posters * messages_each;
    const auto receive = [&](int poster, int number) {
        EXPECT_EQ(current_thread_id(), owner);
        EXPECT_EQ(number, next[poster]++);
        if (--left == 0) set_event(done.get());
    };

    std::vector<std::jthread> threads;
    for (int poster = 0; poster < posters; ++poster)
        threads.emplace_back([&, poster] {
            for (int i = 0; i < messages_each; ++i)
                post_message(queue, nullptr, [&, poster, i] { receive(poster, i); });
        });
    EXPECT_TRUE(dispatch_messages_until(done.get()));
    EXPECT_FALSE(has_messages());
}

TEST(message_queue, lets_a_message_post_discard_and_dispatch) {
    const handle queue = current_message_queue();
    std::vector<int> run;
    const int leaving = 0;
    post_message(queue, nullptr, [&] {
        discard_messages(&leaving);
        dispatch_messages();
        run.push_back(1);
    });
    post_message(queue, &leaving, [&] { run.push_back(2); });
    post_message(queue, nullptr, [&] { run.push_back(3); });
    dispatch_messages();
    EXPECT_THAT(run, ElementsAre(3, 1));
    EXPECT_FALSE(has_messages());

    std::function<void()> endless = [&] { post_message(queue, &leaving, endless); };
    endless();
    dispatch_messages();
    EXPECT_TRUE(has_messages());
    discard_messages(&leaving);
    EXPECT_FALSE(has_messages());
}

TEST(message_queue, ends_with_its_thread_and_frees_what_was_left) {
    handle queue = handle::none;
    const auto payload = std::make_shared<int>();
    std::jthread([&] {
        queue = current_message_queue();
        post_message(queue, nullptr, [payload] { ADD_FAILURE(); });
    }).join();
    EXPECT_EQ(payload.use_count(), 1);
    EXPECT_FALSE(post_message(queue, nullptr, [] {}));
}

} // namespace
} // namespace platform
