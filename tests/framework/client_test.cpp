// The plug-ins' wrappers for timers, messages and operations, on a real frame.
#include "framework/started_frame.h"
#include "plugin_support/com/module_frame.h"
#include "plugin_support/framework_client/asyn_io_handler.h"
#include "plugin_support/framework_client/asyn_message_handler.h"
#include "plugin_support/framework_client/timeout_handler.h"

// A frame that stops does not release the sinks that are still registered, so one of them leaks.
extern "C" [[gnu::visibility("default")]] const char* __lsan_default_suppressions() {
    // Part of the name of the last test in this file, whose function appears in the stack of the
    // leaked allocation. Renaming that test means changing this text too.
    return "leak:may_close_when_the_frame_has_gone";
}

namespace framework {
namespace {

using testing::ElementsAre;

// Records every callback.
class component : public plugin_support::timeout_handler,
                  public plugin_support::asyn_message_handler,
                  public plugin_support::asyn_io_handler {
public:
    // The list must outlive the component, because closing it can still record canceled messages.
    explicit component(std::vector<std::string>& events) : events_(events) {}
    // Closes here and not just in a base class, since the overrides below can no longer be reached
    // once this destructor has ended.
    ~component() override { close(); }

private:
    void on_timeout(std::uint32_t id) override { events_.push_back("timer " + std::to_string(id)); }
    void on_message(std::uint32_t, std::intptr_t number, std::intptr_t) override {
        events_.push_back("message " + std::to_string(number));
    }
    void on_message_canceled(std::uint32_t, std::intptr_t number, std::intptr_t) override {
        events_.push_back("canceled " + std::to_string(number));
    }
    void on_io_complete(plugin_support::asyn_io_operation* operation) override {
        // Records the type as its number, so an accept operation appears as "operation 4".
        events_.push_back("operation " + std::to_string(static_cast<int>(operation->type)));
        delete_operation(operation);
    }

    std::vector<std::string>& events_;
};

class client : public testing::Test {
protected:
    client() {
        plugin_support::module_frame = started.frame.get();
        tested = std::make_unique<component>(events);
    }
    // The component is destroyed on the frame thread while the frame stops, and the frame pointer
    // is cleared only after that.
    ~client() override {
        started.stop([&] { tested = nullptr; });
        plugin_support::module_frame = nullptr;
    }

    started_frame started;
    // Declared before the component that refers to it, and therefore destroyed after it.
    std::vector<std::string> events;
    std::unique_ptr<component> tested;
};

TEST_F(client, is_notified_of_timers_messages_and_operations) {
    started.run([&] {
        EXPECT_EQ(tested->kill_timers(), S_OK); // before there are any
        // Posted, so it waits until this action has returned. The message sent below is handled
        // inside the call, which is why "message 2" is recorded before "message 1".
        tested->post_message(0, 1, 0);
        plugin_support::asyn_io_operation* const operation = tested->create_operation(10);
        // Sets a type by hand to show that it is still there when the completion arrives.
        operation->type = plugin_support::io_type::accept;
        EXPECT_EQ(operation->post_complete(), S_OK);
        EXPECT_EQ(tested->send_message(0, 2, 0), S_OK);
    });
    // An empty action gives the posted message and the completion their turn before the timer is
    // set.
    started.run([] {});
    started.run([&] {
        EXPECT_EQ(tested->set_timer(7, 0, false), S_OK);
        // The number 7 is taken while its timer is pending, so the second call is refused and one
        // "timer 7" is recorded.
        EXPECT_EQ(tested->set_timer(7, 0, false), E_UNEXPECTED);
    });
    // The list is read on the frame thread, where the callbacks write it, so no lock is needed.
    for (std::size_t count = 0; count < 4;) started.run([&] { count = events.size(); });
    EXPECT_THAT(events, ElementsAre("message 2", "message 1", "operation 4", "timer 7"));
}

TEST_F(client, restarts_a_running_timer_with_the_new_period) {
    started.run([&] {
        // With this period alone the timer would not fire during the test. That it fires shows
        // that the second call has replaced the period.
        EXPECT_EQ(tested->restart_timer(5, plugin_support::MAX_TIMER_MILLISECOND, true), S_OK);
        EXPECT_EQ(tested->restart_timer(5, 1, false), S_OK);
    });
    for (bool has_fired = false; !has_fired;) started.run([&] { has_fired = !events.empty(); });
    // The second start asked for no repetition, so after firing once the timer is gone and there
    // is nothing to kill.
    started.run([&] { EXPECT_EQ(tested->kill_timer(5), E_UNEXPECTED); });
}

TEST_F(client, is_not_notified_after_its_destruction) {
    started.run([&] {
        tested->set_timer(1, 0, false);
        tested->set_timer(2, 1, true);
        // Completions, messages and timers are all pending when the component closes.
        for (int i = 0; i < 3; ++i) tested->create_operation(0)->post_complete();
        tested->post_message(0, 1, 0);
        tested->post_message(0, 2, 0);
        EXPECT_EQ(tested->close(), S_OK);
        // A second close finds nothing left to do and still succeeds, which the destructor relies
        // on, as it closes again.
        EXPECT_EQ(tested->close(), S_OK);
        // Refused after close, so this message is neither delivered nor reported as canceled.
        EXPECT_EQ(tested->post_message(0, 3, 0), E_UNEXPECTED);
        tested = nullptr;
    });
    // Gives a late callback the chance to arrive before the list is checked.
    started.run([] {});
    // Only messages are reported as canceled, in the order they were posted; the timers and
    // operations end without a callback.
    EXPECT_THAT(events, ElementsAre("canceled 1", "canceled 2"));
}

// A plug-in destroys its last objects after it has released the frame.
TEST_F(client, does_not_use_the_frame_after_close) {
    started.run([&] {
        tested->set_timer(1, 0, false);
        EXPECT_EQ(tested->kill_timers(), S_OK);
        // The number is free again after kill_timers, so the same timer can be set anew.
        EXPECT_EQ(tested->set_timer(1, 0, false), S_OK);
        EXPECT_EQ(tested->kill_timers(), S_OK);
        tested->close();
        // The destructor below calls close once more, now without a frame to turn to.
        plugin_support::module_frame = nullptr;
        tested = nullptr;
    });
    started.run([] {});
    EXPECT_THAT(events, ElementsAre());
}

// Objects that live until their library is unloaded outlive the frame.
TEST_F(client, may_close_when_the_frame_has_gone) {
    started.run([&] {
        // Unlike in the test above, the component has not been closed before, so its first close
        // happens when the frame pointer is already null.
        plugin_support::module_frame = nullptr;
        tested = nullptr;
    });
}

} // namespace
} // namespace framework
