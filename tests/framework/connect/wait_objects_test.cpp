/*
 * Checks that events added to a wait_objects_thread_manager are notified on the frame thread until
 * they are removed. The fixture is itself the receiver: on_event records the handle and releases a
 * semaphore on which the test thread waits. Events are added and removed through run(), that is,
 * on the frame thread, so a test can decide what happens before a notification gets its turn
 * there.
 */
#include "framework/connect/wait_objects_thread_manager.h"

#include "framework/frame_thread.h"

#include <gmock/gmock.h>

namespace framework {
namespace {

using platform::create_event;
using platform::set_event;

class wait_objects : public testing::Test, i_wait_objects_thread_notify {
protected:
    ~wait_objects() override {
        // Ends the manager on the frame thread. Left to the member destructors, it would be
        // destroyed on the test thread.
        run([&] { waiting.reset(); });
    }

    void run(std::function<void()> action) { frame.run(std::move(action)); }

    void on_event(platform::handle event) override {
        EXPECT_TRUE(frame.engine.io_manager.in_frame_thread());
        received.push_back(event);
        notified.release();
    }

    std::vector<platform::handle> received;
    std::counting_semaphore<> notified{0};
    frame_thread frame;
    std::optional<wait_objects_thread_manager> waiting{std::in_place, frame.engine.io_manager,
                                                       static_cast<i_wait_objects_thread_notify&>(*this)};
};

TEST_F(wait_objects, may_be_more_than_one_thread_can_wait_for) {
    std::vector<platform::unique_handle> events;
    for (int i = 0; i < 150; ++i) events.push_back(create_event(platform::reset::automatic));
    run([&] {
        for (const auto& event : events) EXPECT_TRUE(waiting->add(event.get(), 0));
    });
    for (const auto& event : events) set_event(event.get());
    // Each automatic event is set once, so 150 notifications are due. A lost one would block the
    // test here.
    for (std::size_t i = 0; i < events.size(); ++i) notified.acquire();
    run([&] {
        std::vector<platform::handle> all;
        for (const auto& event : events) all.push_back(event.get());
        // Events may be noticed in any order, so only the set of handles is compared.
        EXPECT_THAT(received, testing::UnorderedElementsAreArray(all));
    });
}

TEST_F(wait_objects, notify_once_while_the_frame_thread_is_busy) {
    const auto often = create_event(platform::reset::automatic);
    run([&] {
        waiting->add(often.get(), 0);
        // This loop occupies the frame thread, so on_event cannot run before all 30 signals are
        // given; they have to merge instead of queueing 30 calls.
        for (int i = 0; i < 30; ++i) {
            set_event(often.get());
            std::this_thread::yield();
        }
    });
    notified.acquire();
    run([&] { waiting->remove(often.get()); });
    EXPECT_LE(received.size(), 2u); // and once more if it was set again meanwhile
}

TEST_F(wait_objects, do_not_notify_after_their_removal) {
    for (int i = 0; i < 100; ++i)
        run([&] {
            const auto event = create_event(platform::reset::automatic);
            waiting->add(event.get(), 0);
            set_event(event.get());
            // Odd rounds give other threads a chance to notice the event before it is removed,
            // even rounds remove it at once, so both orders are tried.
            if (i % 2) std::this_thread::yield();
            waiting->remove(event.get());
        });
    run([&] { EXPECT_THAT(received, testing::IsEmpty()); });
}

} // namespace
} // namespace framework
