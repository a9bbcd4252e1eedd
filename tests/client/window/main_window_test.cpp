/*
 * Checks how the main window logs in, tries again after failures, and ends the program. The
 * engine's calls show what the window asked for, and its opening times show when a log-in was
 * tried. One table of retry cases serves two suites, a fast clock for the long pauses and a clock
 * rate of 1 for the tries that come at once. Where a test ends with run(), the cause of the end is
 * put in place first, as an event, a message or a timer.
 */
#include "client/window/main_window.h"

#include "client/event_loop.h"
#include "client/shell/stand_in_program.h"
#include "main_window_fixture.h"
#include "platform/threads/message_queue.h"

#include <QCloseEvent>
#include <QDialog>
#include <QPushButton>
#include <algorithm>
#include <gmock/gmock.h>

namespace {

using namespace client;
using testing::ElementsAre;

constexpr const char* log_in = "log in a_b@norvek.example 0123";

TEST_F(main_window, logs_in_with_the_stored_account_and_starts_syncing) {
    // No results are set, so the engine leaves this log-in open and the test gives the answers.
    EXPECT_TRUE(window.AutoLogin());
    engine->answer(4); // the log-in has begun
    engine->answer(0);
    ASSERT_TRUE(run_until([&] { return engine->calls.size() > 1; }));
    EXPECT_THAT(engine->calls, ElementsAre(log_in, "start"));
    EXPECT_EQ(norvek.profile.GetUserSyncDir(), folder.path());
    EXPECT_EQ(norvek.profile.GetUserFlag(), "Y");
}

// The times between tries, in ticks.
struct retry_case {
    const char* name;
    bool was_logged_in, has_store;
    int result;
    // One entry for each gap, so n pauses take n + 1 tries.
    std::vector<std::uint64_t> pauses;
};

class retries : public main_window, public testing::WithParamInterface<retry_case> {
protected:
    using main_window::main_window;

    // Returns when the log-in was tried.
    std::vector<std::uint64_t> try_until(std::size_t count) {
        if (GetParam().was_logged_in) log_in_now();
        // Forgets the opening of the log-in before, which had a store and succeeded. The
        // conditions of the case apply from here on.
        engine->opening_times.clear();
        engine->has_store = GetParam().has_store;
        // One result for each try, since an unanswered log-in would bring no further try. Without
        // a store the log-in is not reached and the results stay unused.
        engine->results.assign(count, GetParam().result);
        window.AutoLogin();
        EXPECT_TRUE(run_until([&] { return engine->opening_times.size() >= count; }));
        return engine->opening_times;
    }
};

TEST_P(retries, come_after_the_stated_time) {
    const auto& pauses = GetParam().pauses;
    const std::vector<std::uint64_t> times = try_until(pauses.size() + 1);
    ASSERT_GT(times.size(), pauses.size());
    // Allows a tenth less, so 27'000 ticks will do for a pause of 30'000. A pause of 0 passes
    // whatever the gap, which is why first_retries looks at those.
    for (std::size_t i = 0; i < pauses.size(); ++i)
        EXPECT_GE(times[i + 1] - times[i], pauses[i] * 9 / 10) << i;
}

// Here the next pause would outlast the test.
class first_retries : public retries {
protected:
    first_retries() : retries(1) {}
};

TEST_P(first_retries, come_at_once) {
    // The zeros stand at the front of each list, and the first try comes on top: "unreachable" has
    // two, which makes three tries, and "session_lost" has none, which leaves one.
    try_until(static_cast<std::size_t>(std::ranges::count(GetParam().pauses, 0U)) + 1);
}

// In four cases two further tries come at once and later ones after 30'000 ticks. A lost session
// waits 10'000 ticks from the first try on.
const retry_case retry_cases[] = {{"unreachable", false, true, 2, {0, 0, 30'000, 30'000}},
                                  {"timed_out", false, true, 5, {0, 0, 30'000}},
                                  {"no_store", false, false, 0, {0, 0, 30'000}},
                                  {"session_lost", true, true, 6, {10'000, 10'000}},
                                  {"other_failure_later", true, true, 8, {0, 0, 30'000}}};
constexpr auto name_of = [](const auto& info) { return info.param.name; };
INSTANTIATE_TEST_SUITE_P(, retries, testing::ValuesIn(retry_cases), name_of);
INSTANTIATE_TEST_SUITE_P(, first_retries, testing::ValuesIn(retry_cases), name_of);

TEST_F(main_window, renews_a_lost_session_while_the_folder_is_missing) {
    log_in_now();
    remove(folder.native());
    // The first log-in uses up this result and is followed by a second, which stays unanswered.
    // Both are sent although the folder is gone.
    engine->results = {2};
    window.AutoLogin();
    EXPECT_TRUE(run_until([&] { return engine->calls.size() == 2; }));
    EXPECT_THAT(engine->calls, ElementsAre(log_in, log_in));
}

TEST_F(main_window, restarts_without_the_password_when_the_service_or_a_database_asks_for_it) {
    log_in_now();
    engine->raise(&IHalvestaEvents::OnDatabaseError);
    EXPECT_EQ(run(), quit_by_user);
    EXPECT_TRUE(norvek.RestartOnExit);
    EXPECT_THAT(engine->calls, ElementsAre("forget"));
    // The log-in had set the flag to "Y"; forgetting the password turns it to "N".
    EXPECT_EQ(norvek.profile.GetUserFlag(), "N");
}

TEST_F(main_window, pauses_and_resumes) {
    // One command does both, depending on whether syncing is paused already.
    choose(menu_command::pause);
    choose(menu_command::pause);
    EXPECT_THAT(engine->calls, ElementsAre("pause", "resume"));
}

// A dialog that refuses to close, and cannot keep the program from ending.
class stubborn_dialog : public QDialog {
    void closeEvent(QCloseEvent* event) override { event->ignore(); }
    void reject() override {}
};

TEST_F(main_window, ends_from_inside_a_dialog) {
    QTimer::singleShot(0, &window, [&] {
        // Posted before exec(), which does not return while the dialog is open. The message is
        // thus handled in the dialog's own event loop, and the window has to get the program out
        // of that loop as well.
        post(platform::close_window);
        stubborn_dialog().exec();
    });
    EXPECT_EQ(run(), quit_by_close);
}

TEST_F(main_window, asks_before_it_ends_in_the_middle_of_syncing) {
    log_in_now();
    // Null unless the active window is a message box, so this tells both when the question is
    // there and when it has gone.
    const auto question = [] { return qobject_cast<QMessageBox*>(QApplication::activeWindow()); };
    set_status(status_icon::working);
    choose(menu_command::exit);
    ASSERT_TRUE(run_until([&] { return question() != nullptr; }));
    EXPECT_FALSE(question()->isModal());
    // The default answer is the one that lets the program go on.
    question()->defaultButton()->click();
    ASSERT_TRUE(run_until([&] { return question() == nullptr; }));
    EXPECT_FALSE(norvek.ended);

    choose(menu_command::exit);
    ASSERT_TRUE(run_until([&] { return question() != nullptr; }));
    // This click ends the program, so it has to wait until run() has started the event loop.
    QTimer::singleShot(0, &window, [&] { question()->button(QMessageBox::Yes)->click(); });
    EXPECT_EQ(run(), quit_by_user);
}

TEST_F(main_window, ends_without_a_question_when_all_is_synced_or_a_signal_asks) {
    log_in_now();
    set_status(status_icon::synced);
    choose(menu_command::exit);
    // Set as soon as the command is handled, without an event loop.
    EXPECT_EQ(norvek.ended, quit_by_user);
    window.quit(); // too late to change anything
    EXPECT_EQ(norvek.ended, quit_by_user);
}

TEST_F(main_window, opens_web_pages_without_a_word_of_who_is_logged_in) {
    // Takes the place of xdg-open, so it has to exist before the first command is chosen.
    stand_in_program browser("xdg-open");
    log_in_now();
    const std::pair<menu_command, std::string> pages[] = {{menu_command::web_site, "login"},
                                                          {menu_command::account, "verifyEmail"},
                                                          {menu_command::tasks, "task%20"},
                                                          {menu_command::forum, "bbs_pc"},
                                                          {menu_command::invite, "invite"}};
    for (const auto& [command, page] : pages) {
        choose(command);
        // Compares the whole argument, so an account name or a digest added to the address would
        // fail the test.
        EXPECT_EQ(browser.next_report(), "[http://www.norvek.example/html/jump.html?jump=" + page + "]");
    }
}

} // namespace
