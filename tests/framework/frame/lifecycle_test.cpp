/*
 * Starts and stops a frame through its plug-in interface and checks what can be observed from
 * outside: the notifications, the thread they arrive on and the results of calls made in the wrong
 * state. Sinks are registered before the first start and stay registered across restarts.
 */
#include "framework/started_frame.h"

namespace framework {
namespace {

using platform::make_object;

TEST(lifecycle, notifies_start_and_stop_on_the_frame_thread) {
    struct event_log : platform::com_object<IAsynFrameEvents> {
        // Records S_OK when called on the frame thread and S_FALSE elsewhere. The comma operator
        // then makes S_OK the result.
        HRESULT OnFrameStart() override { return events.push_back(frame->IsInAsynFrameThread()), S_OK; }
        HRESULT OnFrameStop() override { return events.push_back(frame->IsInAsynFrameThread()), S_OK; }

        com_ptr<IAsynFrame> frame;
        std::vector<HRESULT> events;
    };
    const auto plugin = make_frame();
    const auto log = make_object<event_log>();
    log->frame = plugin.as<IAsynFrame>();
    EXPECT_EQ(log->frame->AdviseFrameEvents(log.get()), S_OK);
    EXPECT_EQ(log->frame->AdviseFrameEvents(log.get()), E_UNEXPECTED);

    EXPECT_EQ(plugin->Uninit(), E_UNEXPECTED);
    EXPECT_EQ(plugin->Init(false, nullptr, nullptr, 0), S_OK);
    EXPECT_EQ(plugin->Init(false, nullptr, nullptr, 0), E_UNEXPECTED);
    EXPECT_EQ(log->frame->IsInAsynFrameThread(), S_FALSE);
    EXPECT_EQ(plugin->Uninit(), S_OK);
    EXPECT_THAT(log->events, testing::ElementsAre(S_OK, S_OK));

    EXPECT_EQ(log->frame->UnadviseFrameEvents(log.get()), S_OK);
    // The log and the frame can refer to each other, so the log lets go of its reference before
    // both are destroyed.
    log->frame = nullptr;
}

TEST(lifecycle, starts_again_and_again) {
    const auto plugin = make_frame();
    const auto frame = plugin.as<IAsynFrame>();
    const auto sink = make_object<message_sink>();
    EXPECT_EQ(frame->RegisterMessageSink(sink.get()), S_OK);
    int delivered = 0;
    sink->on_message = [&](auto...) { ++delivered; };
    for (int run = 0; run < 10; ++run) {
        ASSERT_EQ(plugin->Init(false, nullptr, nullptr, 0), S_OK);
        // A send returns only after delivery, so the counter needs no lock. The send after Uninit
        // fails and is not counted, which leaves one delivery per run.
        EXPECT_EQ(frame->SendMessage(sink.get(), 0, 0, 0), S_OK);
        ASSERT_EQ(plugin->Uninit(), S_OK);
        EXPECT_EQ(frame->SendMessage(sink.get(), 0, 0, 0), E_FAIL);
    }
    EXPECT_EQ(delivered, 10);
    EXPECT_EQ(frame->UnregisterMessageSink(sink.get()), S_OK);
}

} // namespace
} // namespace framework
