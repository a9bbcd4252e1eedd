#include "platform/ipc/window.h"

#include "platform/files/internal/program_folder.h"
#include "platform/ipc/internal/held_name.h"
#include "platform/ipc/message_pipe.h"
#include "platform/threads/message_queue.h"
#include "support/fast_clock.h"
#include "support/running_program.h"
#include "support/scratch_folder.h"

#include <atomic>
#include <cstring>
#include <gmock/gmock.h>
#include <thread>
#include <vector>

namespace {

using namespace platform;
using testing::ElementsAre;

constexpr auto by_class = window_name::class_name;
constexpr auto by_title = window_name::title;

window_message text_message(std::string text) {
    return {.number = copy_data, .first = 1, .record = std::move(text)};
}

TEST(windows, receive_what_any_thread_posts_on_the_thread_that_made_them) {
    const auto owner = std::this_thread::get_id();
    std::vector<std::intptr_t> received;
    const unique_handle window = create_window({}, {}, [&](const window_message& message) {
        EXPECT_EQ(std::this_thread::get_id(), owner);
        EXPECT_EQ(message.number, 1124U);
        EXPECT_EQ(std::any_cast<std::string>(message.record), "text");
        received.insert(received.end(), {message.first, message.second});
    });
    ASSERT_TRUE(window);
    std::jthread([&] {
        for (const int i : {1, 3})
            EXPECT_TRUE(post_window_message(window.get(), {1124, i, i + 1, std::string("text")}));
    }).join();
    EXPECT_THAT(received, testing::IsEmpty());
    dispatch_messages();
    EXPECT_THAT(received, ElementsAre(1, 2, 3, 4));
}

TEST(windows, that_close_themselves_receive_nothing_more_and_free_all_records) {
    const auto record = std::make_shared<int>();
    int calls = 0;
    unique_handle window = create_window({}, {}, [&](const window_message&) {
        window.reset();
        ++calls;
    });
    const handle id = window.get();
    for (int i = 0; i < 3; ++i) EXPECT_TRUE(post_window_message(id, {.number = 1, .record = record}));
    EXPECT_EQ(record.use_count(), 4);
    dispatch_messages();
    EXPECT_EQ(calls, 1);
    EXPECT_FALSE(post_window_message(id, {.number = 1, .record = record}));
    EXPECT_EQ(record.use_count(), 1);
}

TEST(windows, may_close_while_others_post_and_send) {
    std::atomic<bool> stop = false;
    std::atomic<handle> current = handle::none;
    const auto record = std::make_shared<int>();
    {
        const std::jthread poster([&] {
            while (!stop) post_window_message(current, {.number = 1, .record = record});
        });
        const std::jthread sender([&] {
            while (!stop) send_window_message(by_title, "busy", text_message("a"));
        });
        for (int i = 0; i < 100; ++i) {
            const unique_handle window = create_window({}, "busy", [](const window_message&) {});
            ASSERT_TRUE(window);
            current = window.get();
            for (int j = 0; j < 10; ++j) dispatch_messages();
        }
        stop = true;
    }
    dispatch_messages();
    EXPECT_EQ(record.use_count(), 1);
}

// The other process of the next tests. It prints each message that its windows receive, and obeys some.
TEST(window_process, DISABLED_runs) {
    if (!std::getenv("WINDOW_PROCESS")) GTEST_SKIP() << "started by another test";
    unique_handle first;
    const auto receive = [&](const window_message& message) {
        const auto* const text = std::any_cast<std::string>(&message.record);
        std::printf("%u %ld %zu.\n", message.number, message.first, text ? text->size() : 0);
        std::fflush(stdout);
        if (text && *text == "close") first.reset();
        if (text && *text == "stop") raise(SIGSTOP);
    };
    first = create_window("kind", "first", receive);
    const unique_handle second = create_window("kind", "second", receive),
                        nameless = create_window({}, {}, receive);
    std::printf("ready.\n");
    std::fflush(stdout);
    dispatch_messages_until(create_event(reset::manual).release());
}

class windows_of_another_process : public testing::Test {
protected:
    windows_of_another_process() { EXPECT_NE(process.find_line("ready."), ""); }
    ~windows_of_another_process() override { process.kill_now(); }

    running_program process{"env WINDOW_PROCESS=1 " +
                            std::filesystem::read_symlink("/proc/self/exe").string() +
                            " --gtest_also_run_disabled_tests --gtest_filter='window_process.*'"};
};

TEST_F(windows_of_another_process, are_found_by_their_names_until_they_are_closed_or_it_is_killed) {
    EXPECT_TRUE(is_window_open(by_class, "kind"));
    EXPECT_TRUE(is_window_open(by_title, "first"));
    for (const char* const name : {"", "first", "Kind"}) EXPECT_FALSE(is_window_open(by_class, name)) << name;

    EXPECT_EQ(send_window_message(by_title, "first", text_message("close")), send_status::not_handled);
    EXPECT_FALSE(is_window_open(by_title, "first"));
    EXPECT_TRUE(is_window_open(by_class, "kind"));
    EXPECT_EQ(send_window_message(by_class, "kind", text_message("a")), send_status::handled);

    process.kill_now();
    process.find_line("no such line"); // waits for its end
    EXPECT_FALSE(is_window_open(by_class, "kind"));
    EXPECT_EQ(send_window_message(by_title, "second", text_message("a")), send_status::no_window);
}

TEST_F(windows_of_another_process, take_only_two_messages_from_outside) {
    const std::string largest(64 * 1024, 'x');
    EXPECT_EQ(send_window_message(by_title, "second", text_message(largest + 'x')), send_status::not_handled);
    EXPECT_EQ(send_window_message(by_title, "second", {.number = 1126, .second = 1}),
              send_status::not_handled);
    EXPECT_EQ(send_window_message(by_title, "second", text_message(largest)), send_status::handled);
    EXPECT_EQ(process.find_line("."), "74 1 65536.\n");
    EXPECT_EQ(send_window_message(by_title, "second",
                                  {.number = program_started_again, .record = std::string("token")}),
              send_status::handled);
    EXPECT_EQ(process.find_line("."), "1134 0 5.\n");
}

TEST_F(windows_of_another_process, keep_no_sender_waiting_when_it_is_stopped) {
    const fast_clock clock(50);
    for (int i = 0; i < 3; ++i)
        EXPECT_EQ(send_window_message(by_title, "second", text_message("stop")), send_status::not_handled);
    EXPECT_TRUE(is_window_open(by_title, "second"));
}

TEST(windows, receive_a_message_with_its_record_also_after_its_sender_has_given_up) {
    const fast_clock clock(50);
    std::vector<std::string> received;
    const unique_handle window = create_window({}, "late", [&](const window_message& message) {
        received.push_back(std::any_cast<std::string>(message.record));
    });
    EXPECT_EQ(send_window_message(by_title, "late", text_message("a")), send_status::not_handled);
    wait(current_message_queue()); // the sender may have given up before it was queued
    dispatch_messages();
    EXPECT_THAT(received, ElementsAre("a"));
}

TEST(windows, refuse_requests_that_our_own_senders_never_make) {
    int calls = 0;
    const unique_handle window = create_window({}, "strict", [&](const window_message&) { ++calls; });
    const name_id receiver = find_holder(name_kind::window_title, "strict").value();
    const unique_handle pipe =
        connect_message_pipe(*program_folder() + "\\window-" + std::to_string(receiver % max_holders));
    const auto make_request = [](std::initializer_list<std::int64_t> header, std::size_t size) {
        return std::string(reinterpret_cast<const char*>(header.begin()), header.size() * 8) +
               std::string(size, 'x');
    };
    for (const std::string& request :
         {make_request({}, 1), make_request({receiver, copy_data}, 0), make_request({receiver, 1126, 1}, 0),
          make_request({receiver + 1, program_started_again, 0}, 0),
          make_request({receiver, copy_data, 1}, 64 * 1024 + 1)}) {
        ASSERT_TRUE(send_message(pipe.get(), request));
        EXPECT_EQ(receive_message(pipe.get(), 60'000), "not handled");
    }
    dispatch_messages();
    EXPECT_EQ(calls, 0);
}

} // namespace
