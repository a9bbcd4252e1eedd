/*
 * Checks the order and the fate of messages that are posted, which returns at once, or sent, which
 * waits for delivery. An action that runs on the frame thread holds up the queue, and the tests
 * use this to decide what is still waiting when messages are cancelled, their sink is unregistered
 * or the frame stops. Each accepted message must end exactly once, delivered or cancelled.
 */
#include "framework/started_frame.h"

#include <future>
#include <thread>

namespace framework {
namespace {

using platform::make_object;
using testing::ElementsAre;

// Records what its sink receives: the number of a message, negative when it was cancelled.
struct recorder {
    // The handlers keep a pointer to this recorder, so it must stay in place while its sink can be
    // called. They fill the vector without a lock; tests read it once the frame thread is done
    // with it.
    recorder() {
        sink->on_message = [this](auto, std::intptr_t number, auto) { received.push_back(number); };
        sink->on_canceled = [this](auto, std::intptr_t number, auto) { received.push_back(-number); };
    }

    std::vector<std::intptr_t> received;
    com_ptr<message_sink> sink = make_object<message_sink>();
};

TEST(frame_messages, arrive_in_order_and_behind_what_is_sent_on_the_frame_thread) {
    started_frame started;
    IAsynFrame& frame = *started.frame;
    recorder notes;
    EXPECT_EQ(frame.PostMessage(notes.sink.get(), 0, 1, 0), E_UNEXPECTED);
    EXPECT_EQ(frame.SendMessage(notes.sink.get(), 0, 1, 0), E_UNEXPECTED);
    EXPECT_EQ(frame.RegisterMessageSink(notes.sink.get()), S_OK);
    EXPECT_EQ(frame.RegisterMessageSink(notes.sink.get()), E_UNEXPECTED);
    started.run([&] {
        frame.PostMessage(notes.sink.get(), 0, 1, 0);
        frame.PostMessage(notes.sink.get(), 0, 2, 0);
        // The first two wait in the queue until this action ends, but a send on the frame thread
        // is delivered at once. Hence 3 comes before 1 and 2, and 4, sent from outside, queues
        // behind them.
        EXPECT_EQ(frame.SendMessage(notes.sink.get(), 0, 3, 0), S_OK);
    });
    EXPECT_EQ(frame.SendMessage(notes.sink.get(), 0, 4, 0), S_OK);
    EXPECT_THAT(notes.received, ElementsAre(3, 1, 2, 4));
    EXPECT_EQ(frame.UnregisterMessageSink(notes.sink.get()), S_OK);
    EXPECT_EQ(frame.UnregisterMessageSink(notes.sink.get()), E_UNEXPECTED);
}

TEST(frame_messages, are_cancelled_in_order_and_never_delivered_after_that) {
    started_frame started;
    IAsynFrame& frame = *started.frame;
    recorder notes;
    frame.RegisterMessageSink(notes.sink.get());
    started.run([&] {
        for (const int number : {1, 2, 3}) frame.PostMessage(notes.sink.get(), 0, number, 0);
        // Cancelling affects only what is waiting now: 1, 2 and 3 come back as negative numbers,
        // while 4, posted afterwards, is delivered.
        EXPECT_EQ(frame.CancelMessages(notes.sink.get()), S_OK);
        frame.PostMessage(notes.sink.get(), 0, 4, 0);
    });
    started.run([] {}); // behind the fourth
    started.run([&] {
        frame.PostMessage(notes.sink.get(), 0, 5, 0);
        // Unregistering cancels the waiting fifth message. Registering the same sink again does
        // not bring it back, as the empty action below would show.
        EXPECT_EQ(frame.UnregisterMessageSink(notes.sink.get()), S_OK);
        EXPECT_EQ(frame.RegisterMessageSink(notes.sink.get()), S_OK);
    });
    started.run([] {});
    EXPECT_THAT(notes.received, ElementsAre(-1, -2, -3, 4, -5));
    EXPECT_EQ(frame.UnregisterMessageSink(notes.sink.get()), S_OK);
    EXPECT_EQ(frame.CancelMessages(notes.sink.get()), E_UNEXPECTED);
}

TEST(frame_messages, wake_a_sender_when_its_sink_is_unregistered) {
    started_frame started;
    IAsynFrame& frame = *started.frame;
    const auto sink = make_object<message_sink>();
    frame.RegisterMessageSink(sink.get());
    started.run([&] { // the frame thread delivers nothing meanwhile
        std::atomic<bool> canceled{false};
        sink->on_canceled = [&](auto...) { canceled = true; };
        // This sender has to block, because the frame thread is busy with the action. It may not
        // have sent anything yet when the first cancel comes, so cancelling is repeated until the
        // sink has seen it.
        auto sender = std::async(std::launch::async, [&] { return frame.SendMessage(sink.get(), 0, 0, 0); });
        while (!canceled) frame.CancelMessages(sink.get());
        EXPECT_EQ(sender.get(), E_FAIL);
    });
    frame.UnregisterMessageSink(sink.get());
}

// A worker that a plug-in waits for while it is unloaded must not wait for the frame thread.
TEST(frame_messages, are_not_sent_to_a_loop_that_has_ended) {
    started_frame started;
    IAsynFrame& frame = *started.frame;
    recorder notes;
    frame.RegisterMessageSink(notes.sink.get());
    started.stop([&] {
        const auto send = [&] { return frame.SendMessage(notes.sink.get(), 0, 1, 0); };
        // The loop has ended, so a send from another thread fails at once; waiting for delivery
        // would block both threads for good. On the frame thread itself a send still works, as it
        // needs no loop.
        EXPECT_EQ(std::async(std::launch::async, send).get(), E_FAIL);
        EXPECT_EQ(frame.SendMessage(notes.sink.get(), 0, 2, 0), S_OK);
        EXPECT_EQ(frame.PostMessage(notes.sink.get(), 0, 3, 0), S_OK); // until its sink is unregistered
        EXPECT_EQ(frame.UnregisterMessageSink(notes.sink.get()), S_OK);
    });
    EXPECT_THAT(notes.received, ElementsAre(2, -3));
}

// Eight workers send and post while the frame stops, and only messages accepted with S_OK are
// counted as made. Several runs give the stop a chance to hit different moments.
TEST(frame_messages, end_once_each_while_the_frame_stops) {
    // The values 0 and 1 are both the message types and the indexes of the counters.
    enum type { posted, sent };
    for (int run = 0; run < 5; ++run) {
        started_frame started;
        IAsynFrame& frame = *started.frame;
        std::array<std::atomic<int>, 2> made{}, delivered{}, canceled{};
        std::atomic<bool> stopped{false};
        const auto sink = make_object<message_sink>();
        sink->on_message = [&](auto type, auto...) { ++delivered[type]; };
        sink->on_canceled = [&](auto type, auto...) { ++canceled[type]; };
        frame.RegisterMessageSink(sink.get());

        std::vector<std::jthread> workers;
        for (int number = 0; number < 8; ++number)
            workers.emplace_back([&, number] {
                while (!stopped) {
                    // One worker also cancels, so some messages end that way before the stop as
                    // well.
                    if (number == 0) frame.CancelMessages(sink.get());
                    // A send blocks, so the posters cannot outrun a slow frame thread.
                    if (frame.SendMessage(sink.get(), sent, 0, 0) == S_OK) ++made[sent];
                    for (int i = 0; i < 10; ++i)
                        if (frame.PostMessage(sink.get(), posted, 0, 0) == S_OK) ++made[posted];
                }
            });
        while (delivered[posted] < 100) std::this_thread::yield();
        // Workers keep going until after this returns, so their calls overlap the whole stop.
        // Later ones fail and are not counted.
        started.stop([&] { frame.UnregisterMessageSink(sink.get()); });
        stopped = true;
        // Destroying the threads joins them; only then are the counters final.
        workers.clear();
        EXPECT_EQ(delivered[posted] + canceled[posted], made[posted]);
        // A cancelled send returns a failure to its caller, so successful sends must match
        // deliveries alone.
        EXPECT_EQ(delivered[sent], made[sent]);
    }
}

} // namespace
} // namespace framework
