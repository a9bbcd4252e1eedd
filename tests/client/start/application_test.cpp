/*
 * Checks that the application's event loop serves Qt and the platform's message queue side by
 * side, and that a request to quit ends a wait whether it comes from Qt or from an event.
 */
#include "client/start/application.h"

#include "platform/threads/message_queue.h"
#include "platform/threads/wait.h"
#include "support/environment.h"

#include <QCloseEvent>
#include <QDialog>
#include <QTimer>
#include <gtest/gtest.h>

namespace {

class application : public testing::Test {
protected:
    const platform::unique_handle quit_request = platform::create_event(platform::reset::manual);

private:
    const environment platform_{{"QT_QPA_PLATFORM"}, {{"QT_QPA_PLATFORM", "offscreen"}}};
    int count_ = 1;
    char name_[7] = "Norvek";
    char* arguments_[2] = {name_, nullptr};

protected:
    // Declared last because members are built in order: Qt reads the platform from the environment
    // and needs the arguments for as long as it lives.
    client::application gui{count_, arguments_, quit_request.get()};
};

TEST_F(application, serves_its_windows_during_a_flood_of_messages) {
    int messages = 0, timeouts = 0;
    // Each message posts the next, so the queue never runs empty. The dialog closes only if the
    // timer still gets its ten turns.
    std::function<void()> endless = [&] {
        ++messages;
        platform::post_message(platform::current_message_queue(), this, endless);
    };
    endless();
    QDialog dialog;
    QTimer timer;
    QObject::connect(&timer, &QTimer::timeout, &dialog, [&] {
        if (++timeouts == 10) dialog.accept();
    });
    timer.start(1);
    dialog.exec(); // has a loop of its own
    // The message still waiting refers to local variables, so it has to go before they do.
    platform::discard_messages(this);
    EXPECT_GT(messages, 10);
}

// A window that refuses to close.
class stubborn_window : public QWidget {
    void closeEvent(QCloseEvent* event) override { event->ignore(); }
};

TEST_F(application, passes_on_every_request_to_quit) {
    constexpr std::uint32_t hour = 3'600'000;
    stubborn_window window;
    window.show();
    QTimer::singleShot(0, &gui, &QCoreApplication::quit); // as the session manager does at a log-off
    // False means a request to quit, true that the time ran out. The short wait after it shows
    // that the request was used up.
    EXPECT_FALSE(gui.wait(hour));
    EXPECT_TRUE(gui.wait(1));
    platform::set_event(quit_request.get());
    EXPECT_FALSE(gui.wait(hour));
    EXPECT_TRUE(gui.wait(1)); // once is enough
}

} // namespace
