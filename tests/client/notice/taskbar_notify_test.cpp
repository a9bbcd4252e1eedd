/*
 * Checks how taskbar_notices turns requests into popups: those with a time share one popup, and
 * those that stay have one for each cause. The tests look for popups among Qt's windows, by title,
 * and for their texts by accessible name. A click is passed on as a message to the main window, so
 * dispatch_messages has to run before messages is compared.
 */
#include "client/notice/taskbar_notify.h"

#include "client/event_loop.h"
#include "client/messages.h"
#include "client/offscreen_application.h"
#include "client/text/locale.h"
#include "platform/threads/message_queue.h"
#include "support/fast_clock.h"

#include <QAbstractButton>
#include <gmock/gmock.h>

namespace {

using namespace client;
using testing::ElementsAre;
using testing::IsEmpty;
using testing::UnorderedElementsAre;

class notices : public testing::Test {
protected:
    notices() {
        // shown was constructed before this line, so it has to read the handle when it needs it
        // and not in its constructor.
        windows_->MainWindowHandle = main_window_.get();
        CLocaleModule::Instance().Load(0);
    }
    ~notices() override { CLocaleModule::Instance().Release(); }

    // Returns the titles of all notices that are on the screen, or about to slide in.
    static std::vector<std::string> titles() {
        // Qt lists the windows in no fixed order, so tests with several popups compare without
        // regard to it. Hidden popups may still be in the list and are left out.
        std::vector<std::string> titles;
        for (const QWidget* const window : QApplication::topLevelWidgets())
            if (window->isVisible()) titles.push_back(window->windowTitle().toStdString());
        return titles;
    }
    static bool run_until_shown(const QString& body) {
        return run_until([&] { return text_of(body) && text_of(body)->isVisible(); });
    }
    // Gives null while no widget has this name. The tests therefore wait with run_until_shown
    // before they click.
    static QAbstractButton* text_of(const QString& body) {
        for (QWidget* const part : QApplication::allWidgets())
            if (part->accessibleName() == body) return qobject_cast<QAbstractButton*>(part);
        return nullptr;
    }

    std::vector<std::uint32_t> messages;

private:
    const fast_clock clock_{20};
    const offscreen_application application_;
    const com_ptr<SyncObserver> windows_ = platform::make_object<SyncObserver>();
    // The callback writes to messages, which is declared earlier and so outlives the window.
    const platform::unique_handle main_window_ = platform::create_window(
        "", "", [this](const platform::window_message& message) { messages.push_back(message.number); });

protected:
    // Declared last and so destroyed first, while the application and the main window still exist.
    taskbar_notices shown{*windows_};
};

TEST_F(notices, with_a_time_share_one_popup) {
    EXPECT_TRUE(shown.ShowTaskbarNotify("first", "1", 600'000));
    EXPECT_TRUE(shown.ShowTaskbarNotify("second", "2", 600'000));
    ASSERT_TRUE(run_until_shown("2"));
    // The second text has taken the place of the first in the same popup.
    EXPECT_THAT(titles(), ElementsAre("second"));
}

TEST_F(notices, are_clicked_for_the_main_window) {
    shown.ShowTaskbarNotify("first", "1", 600'000);
    ASSERT_TRUE(run_until_shown("1"));
    text_of("1")->click();
    shown.ShowTaskbarNotify("second", "2", 600'000); // not into the popup that has just been hidden
    platform::dispatch_messages();
    EXPECT_THAT(messages, ElementsAre(notice_clicked));
    ASSERT_TRUE(run_until_shown("2"));
    EXPECT_THAT(titles(), ElementsAre("second"));

    // A click on such a notice closes it without a word to the main window: the count of messages
    // stays at 1.
    shown.ShowTaskbarNotify("third", "3", 600'000, /*can_open=*/false);
    ASSERT_TRUE(run_until_shown("3"));
    text_of("3")->click();
    platform::dispatch_messages();
    EXPECT_EQ(messages.size(), 1);
    EXPECT_THAT(titles(), IsEmpty());
}

TEST_F(notices, that_stay_are_shown_once_for_each_cause) {
    shown.show_until_closed("a disk", "first", "1");
    shown.show_until_closed("another", "second", "2");
    // The cause "a disk" already has a popup, so this request changes nothing, and "first" stays.
    shown.show_until_closed("a disk", "third", "3");
    EXPECT_TRUE(shown.ShowTaskbarNotify("timed", "4", 600'000));
    ASSERT_TRUE(run_until_shown("4"));
    EXPECT_THAT(titles(), UnorderedElementsAre("first", "second", "timed"));

    // A cause without a notice is ignored. Closing a known one takes effect at once, without a
    // turn of the event loop.
    shown.close("unknown");
    shown.close("a disk");
    EXPECT_THAT(titles(), UnorderedElementsAre("second", "timed"));
    text_of("2")->click();
    platform::dispatch_messages();
    EXPECT_THAT(messages, ElementsAre(notice_clicked));
    // The click has ended the notice and freed its cause, so the same cause may show a popup
    // again.
    shown.show_until_closed("another", "second again", "5");
    EXPECT_TRUE(run_until_shown("5"));
}

} // namespace
