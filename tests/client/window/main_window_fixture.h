/*
 * Sets up a main window with an engine that a test controls, so that the test can log in, post
 * messages, choose commands and run the program to its end. Members are constructed from the clock
 * down to the window and destroyed in reverse, so the window goes before the program, the engine
 * and the application. A test that calls `run` must first arrange what ends the program.
 */
#pragma once

#include "account_engine.h"
#include "client/event_loop.h"
#include "client/offscreen_application.h"
#include "client/start/message_pump.h"
#include "client/text/locale.h"
#include "client/window/main_window.h"
#include "support/fast_clock.h"
#include "support/scratch_folder.h"

#include <gtest/gtest.h>

// The main window with an engine whose account can log in.
class main_window : public testing::Test {
protected:
    explicit main_window(std::uint32_t clock_rate = 500) : clock_(clock_rate) {
        client::CLocaleModule::Instance().Load(0);
        engine->folder = folder.path();
        norvek.service.use(engine);
        norvek.profile.SetUserAccount("a_b@norvek.example");
        norvek.profile.SetUserFlag("");
    }
    ~main_window() override { norvek.profile.SetUserAccount(""); }

    void post(std::uint32_t number, std::intptr_t first = 0, std::any record = {}) const {
        // Posted and not sent: the window handles it once messages are dispatched.
        platform::post_window_message(window.handle(), {number, first, 0, std::move(record)});
    }
    // Logs in, and returns once the window has handled that.
    void log_in_now() {
        engine->results = {0};
        window.AutoLogin();
        ASSERT_TRUE(run_until([&] { return norvek.IsLoggedIn; }));
        // Drops the calls of this log-in, so that a test sees those it causes itself.
        engine->calls.clear();
    }
    void set_status(status_icon icon) const {
        engine->raise(&IHalvestaEvents::OnStatus, status_kind::logged_in, icon,
                      platform::unique_bstr(u"the status").get());
    }
    static void choose(client::menu_command command) {
        // Emits the menu's signal directly, so the menu need not be open and the item need not be
        // in it.
        for (QWidget* const widget : QApplication::topLevelWidgets())
            if (auto* const menu = qobject_cast<client::tray_menu*>(widget)) Q_EMIT menu->chosen(command);
    }
    // Returns once the program has ended.
    client::exit_code run() {
        // Stops the event loop if the program does not end by itself. `ended` is then empty and
        // value() throws, so the test fails instead of hanging.
        QTimer::singleShot(20'000, QCoreApplication::instance(), [] { QCoreApplication::exit(-1); });
        QCoreApplication::exec();
        return norvek.ended.value();
    }

private:
    const fast_clock clock_;
    const offscreen_application application_;
    const client::message_pump messages_;

protected:
    const scratch_folder folder;
    const com_ptr<account_engine> engine = platform::make_object<account_engine>();
    client::program norvek;
    client::CQuickmereDlg window{norvek};
};
