// Registering, logging in, and what the engine does with a session.
#include "plugin_support/com/string_setter.h"
#include "sync_engine/plugin/engine_test.h"

namespace {

using testing::ElementsAre;
using testing::MatchesRegex;

class session : public engine_test {
protected:
    // Returns the next status without its first line, which has the version.
    std::string next_status() {
        std::string line = log_->next("status");
        const std::size_t header = line.find('[');
        // Cuts from '[' through the first line break, then drops the closing bracket. In "status 0
        // 0 [V\r\nUp to date]" the bracket is at 11 and the break at 13, so 13 + 2 - 11 = 4
        // characters go, which leaves "status 0 0 Up to date".
        return line.erase(header, line.find("\r\n") + 2 - header).substr(0, line.size() - 1);
    }
    // Statuses that differ are consumed and lost, so waits have to be written in the order in
    // which the statuses come.
    void wait_for_status(const std::string& status) {
        while (next_status() != status) {
        }
    }
};

TEST_F(session, a_log_in_is_remembered_until_the_password_is_forgotten) {
    start_host();
    sign_up(u"änna");
    // Registering alone stores no account; only the log-in does.
    EXPECT_EQ(stored_account(), "!:0");
    log_in(u"änna");
    // The whole log is compared, so an extra, missing or reordered event fails. In the patterns,
    // the dots beside the status text match its brackets.
    EXPECT_THAT(log_->all(),
                ElementsAre("register 150", "result 4",
                            MatchesRegex("status 1 1 .Norvek  [0-9.]*\r\nConnecting…."),
                            MatchesRegex("status 1 1 .*Not logged in."), "transfer 0 [] 1",
                            MatchesRegex("space 0 [0-9]+"), MatchesRegex("status 0 1 .*Starting…."),
                            "transfer 0 [] 1", "result 0"));
    stop_host();

    start_host();
    ASSERT_EQ(open(u"änna"), S_OK);
    std::string name, digest;
    plugin_support::CStringSetter name_setter(&name), digest_setter(&digest);
    ASSERT_EQ(engine_->GetAccount(&name_setter, &digest_setter), S_OK);
    // Logs in with nothing but what the new host read back, so no password is needed after a
    // restart.
    engine_->LoginWithDigest(name.size(), name.data(), digest.size(), digest.data());
    EXPECT_EQ(log_->next_result(), "result 0");

    EXPECT_EQ(engine_->ForgetPassword(), S_OK);
    // The name stays, but the digest is gone and the getter no longer succeeds.
    EXPECT_EQ(stored_account(), "!änna:0");
}

TEST_F(session, each_way_for_a_log_in_to_fail_has_its_result) {
    start_host();
    sign_up();
    const struct {
        const char16_t *name, *password;
        const char *fault, *result;
    } cases[] = {
        {u"anna", u"wrong", "", "result 1"},
        {u"nobody", nullptr, "", "result 1"},
        {u"anna", u"secret", "getstring drop", "result 2"},
        {u"anna", u"secret", "login cut 3", "result 2"},
        {u"anna", u"secret", "getstring error 10203", "result 7"},
        {u"anna", u"secret", "login error 10203", "result 7"},
        {u"anna", u"secret", "login error 10211", "result 1"},
        {u"anna", u"secret", "login error 10100", "result 6"},
    };
    for (const auto& [name, password, fault, result] : cases) {
        // Replaces the fault of the previous case; an empty string leaves none.
        set_switches(fault);
        ASSERT_EQ(open(name), S_OK);
        engine_->Login(name, password);
        EXPECT_EQ(log_->next_result(), result) << fault;
        // A failed log-in must not leave an account behind that a later start would use.
        EXPECT_EQ(stored_account(), "!:0");
    }

    set_switches("login late 600000 x1");
    engine_->Login(u"anna", u"secret");
    wait_for_late_answer("login");
    // Shows itself as ignored by the single "result 5" below and by the log-in after it, which
    // succeeds.
    engine_->Login(u"anna", u"ignored while a log-in is under way");
    // Moves the clock far enough for the held request to time out; its real answer is 600 seconds
    // away.
    pass(10'000);
    EXPECT_EQ(log_->next_result(), "result 5");
    log_in();
}

TEST_F(session, each_way_for_a_registration_to_fail_has_its_result) {
    start_host();
    sign_up();
    // The first case needs no fault: "anna" is already registered, so the name is taken.
    const std::pair<const char*, const char*> cases[] = {
        {"", "register 151"}, {"register drop", "register 152"}, {"register error 10100", "register 153"}};
    for (const auto& [fault, result] : cases) {
        set_switches(fault);
        engine_->Register(u"anna", u"other");
        EXPECT_EQ(log_->next("register"), result);
    }

    set_switches("register late 600000 x1");
    engine_->Register(u"bert", u"secret");
    engine_->Register(u"carl", u"ignored while a registration is under way");
    wait_for_late_answer("register");
    pass(10'000);
    EXPECT_EQ(log_->next("register"), "register 152");
    // Succeeds only if the earlier call for "carl" was really ignored; otherwise the name would be
    // taken and the result "register 151".
    sign_up(u"carl");
}

TEST_F(session, an_auth_code_comes_with_the_session) {
    start_host();
    start_syncing();
    engine_->RequestAuthCode();
    EXPECT_THAT(log_->next("auth"), MatchesRegex("auth 140 [0-9a-f]+ [1-9][0-9]* [0-9a-f]{64}"));

    set_switches("authcode drop");
    engine_->RequestAuthCode();
    // On failure the code and the last field are empty, hence the two spaces in a row and the one
    // at the end.
    EXPECT_EQ(log_->next("auth"), "auth 141  0 ");

    // An expired session is confirmed by a ping, and then renewed.
    set_switches("authcode error 10301 x1\nping error 10301 x1");
    engine_->RequestAuthCode();
    EXPECT_EQ(log_->next("auth"), "auth 143  0 ");
    // Both faults apply once, so the renewal meets a working service and succeeds without a call
    // to Login.
    EXPECT_EQ(log_->next_result(), "result 0");
}

TEST_F(session, the_status_follows_pause_resume_and_a_refused_ping) {
    start_host();
    start_syncing();
    pass(3000);
    EXPECT_EQ(next_status(), "status 0 0 Up to date");
    engine_->Pause();
    pass(3000);
    wait_for_status("status 0 3 Paused");
    engine_->Resume();
    pass(3000);
    wait_for_status("status 0 0 Up to date");

    set_switches("ping error 10212");
    // Long enough for the engine's own ping, which is the one that meets the refusal.
    pass(180'000);
    EXPECT_EQ(log_->next_result(), "result 1");
    pass(3000);
    wait_for_status("status 1 1 Not logged in");

    set_switches("");
    pass(180'000);
    // The engine logs in again by itself once pings are accepted; the test does not call Login.
    EXPECT_EQ(log_->next_result(), "result 0");
    wait_for_status("status 0 0 Up to date");
}

TEST_F(session, the_status_tells_of_a_service_that_is_away_but_not_of_one_lost_ping) {
    start_host();
    start_syncing();
    // Two expired codes cause two pings, of which one is dropped and the other answered.
    set_switches("authcode error 10301 x2\nping drop x1"); // each such error causes a ping
    for (int i = 0; i < 2; ++i) {
        engine_->RequestAuthCode();
        log_->next("auth");
    }
    log_->next("space"); // the answer to the second ping
    // Looks through the log as a whole, so even a brief report of the lost ping would be found.
    EXPECT_THAT(log_->all("status 2"), testing::IsEmpty());

    for (const char* fault : {"ping drop", "ping error 10100"}) {
        set_switches(fault);
        pass(180'000);
        while (next_status() != "status 2 1 Connecting…") pass(20'000);
        EXPECT_EQ(log_->next("transfer"), "transfer 0 [Connecting…] 1");
        // Pausing has to show even while the service is away, in place of the connecting status.
        engine_->Pause();
        pass(3000);
        wait_for_status("status 0 3 Paused");
        engine_->Resume();
        set_switches("");
        pass(60'000);
        wait_for_status("status 0 0 Up to date");
    }
}

// Or each refused transfer would cause two log-ins, and the next one would follow at once.
TEST_F(session, a_service_that_refuses_new_sessions_is_left_alone_for_a_while) {
    start_host();
    start_syncing();
    set_switches("authcode error 10301\nping error 10301");
    engine_->RequestAuthCode();
    // The refused session is renewed twice, each time with success, before the engine holds back.
    for (int i = 0; i < 2; ++i) EXPECT_EQ(log_->next_result(), "result 0");
    // Taken after those two log-ins, so that any further one in the loop changes the count.
    const std::size_t results = log_->all("result").size();
    for (int i = 0; i < 5; ++i) {
        engine_->RequestAuthCode();
        log_->next("auth");
    }
    EXPECT_EQ(log_->all("result").size(), results);
    set_switches("");
    // The pause is not for good: after 20 seconds a ping goes out and is answered.
    pass(20'000);
    log_->next("space"); // the answer to a ping
}

TEST_F(session, a_failed_update_is_asked_for_again) {
    start_host();
    start_syncing();
    // One update is dropped and one is held back, so the engine has to ask twice to use up both.
    set_switches("update late 600000 x1\nupdate drop x1");
    commit_elsewhere("/news");
    wait_for_status("status 0 1 Checking for changes…");
    wait_for_status("status 0 0 Up to date");
    pass(20'000);
    wait_for_late_answer("update");
}

// Its late answer would bring the old root version back, and hide what other clients have changed until then.
TEST_F(session, a_reset_drops_the_update_under_way_and_asks_anew) {
    start_host();
    start_syncing();
    set_switches("update late 600000 x1");
    commit_elsewhere("/news");
    wait_for_late_answer("update");
    // Marks the new request: the held one was taken under the earlier switch, so the error in the
    // log can only belong to an update asked for after the reset.
    set_switches("update error 10100");
    EXPECT_EQ(engine_->ResetSyncData(), S_OK);
    wait_for_log("update: 10100");
}

// A sink that has the engine start over from inside an event of an update.
class reset_inside_an_event : public session {
protected:
    void expect_new_update_after(const std::string& event) {
        // The test arms this flag and the handler takes it. The exchange lets a single event cause
        // the reset, though the new update brings further events.
        std::atomic<bool> is_due = false;
        on_event_ = [&](const std::string& line) {
            if (!line.starts_with(event) || !is_due.exchange(false)) return;
            set_switches("update error 10100");
            EXPECT_EQ(engine_->ResetSyncData(), S_OK);
        };
        start_host();
        start_syncing();
        set_switches("update held x1");
        commit_elsewhere("/con"); // some systems cannot have it, so a text says that it is not installed
        wait_for_late_answer("update");
        // Armed only when the update is held, so the events of the start do not set off the reset.
        is_due = true;
        // Releases the held update, whose events then reach the handler.
        set_switches("");
        wait_for_log("update: 10100");
        // The handler refers to is_due on this stack frame, so the host has to stop before the
        // function returns.
        stop_host();
    }
};

TEST_F(reset_inside_an_event, of_the_space) {
    expect_new_update_after("space");
}

TEST_F(reset_inside_an_event, of_a_path_that_cannot_be_installed) {
    expect_new_update_after("text");
}

// No notice tells of the commit, so only a ping that the engine sends by itself leads to the update.
class unannounced_commit : public session {
protected:
    void SetUp() override {
        // Runs before each test body, so every test begins with the commit made and the engine not
        // told.
        start_host();
        start_syncing();
        set_faults("");
        commit_elsewhere("/news");
    }
    void set_faults(const std::string& lines) const {
        // Each change repeats the first two lines. Without them, notices would get through again
        // and the update would no longer be held where the tests wait for it.
        set_switches("notice drop\nupdate late 600000 x1\n" + lines);
    }
};

TEST_F(unannounced_commit, is_found_after_a_log_in) {
    log_in();
    wait_for_late_answer("update");
}

// The first ping follows a log-in, so the log-in that it causes wants none. The second, for the auth code, is
// refused when that log-in is over.
TEST_F(unannounced_commit, is_found_although_a_ping_had_the_replaced_session) {
    set_faults("authcode error 10301\nping error 10301\nping held");
    log_in();
    wait_for_late_answer("ping");
    engine_->RequestAuthCode();
    log_->next("auth");
    set_faults("ping error 10302\nping held");
    // The earlier fault had another number, so this line can only have been logged after the
    // change above.
    wait_for_log("ping: 10302");
    EXPECT_EQ(log_->next_result(), "result 0");
    set_faults("");
    wait_for_late_answer("update");
}

TEST_F(unannounced_commit, is_not_asked_for_until_closed_stores_are_open_again) {
    engine_->CloseAccountData();
    const std::size_t answers = log_->all("space").size();
    pass(180'000);
    wait_for_status("status 0 1 Starting…");
    engine_->RequestAuthCode(); // takes as long as a ping would
    log_->next("auth");
    // No ping was answered while the stores were closed, although 180 seconds passed and the auth
    // code had a full round trip.
    EXPECT_EQ(log_->all("space").size(), answers);

    // Opening the stores is enough; the test calls neither Login nor Start again.
    ASSERT_EQ(open(u"anna"), S_OK);
    wait_for_late_answer("update");
}

TEST_F(session, periods_that_no_timer_can_have_are_replaced_by_the_defaults) {
    // The third value is one above the 86399990 that the statistics test sets. The last is 2^32 +
    // 1, which would turn into a period of 1 if it were cut to 32 bits.
    for (const char* period : {"0", "-1", "86399991", "4294967297"}) {
        set("ping_timer_setting_timeout", period);
        set("stat_timer_setting_timeout", period);
        start_host();
        // The account stays with the service between rounds, so a second registration would be
        // refused.
        if (period == std::string("0")) sign_up();
        log_in();
        engine_->SetSyncFolder(sync_folder_.c_str());
        engine_->Start();
        log_->next("space");
        log_->next("space");
        pass(180'000);
        // A third answer, after the two of the start, shows that the ping timer runs with a usable
        // period.
        log_->next("space");
        stop_host();
    }
}

TEST_F(session, a_sink_may_start_the_engine_from_inside_an_event) {
    on_event_ = [&](const std::string& line) {
        if (!line.starts_with("space")) return;
        EXPECT_EQ(open(u"anna"), S_OK);
        EXPECT_EQ(engine_->SetSyncFolder(sync_folder_.c_str()), S_OK);
        EXPECT_EQ(engine_->Start(), S_OK);
    };
    start_host();
    sign_up();
    log_in();
    log_->next("space");
    // Calling Start again from inside the events must not cause another log-in, which would add a
    // result.
    EXPECT_THAT(log_->all("result"), ElementsAre("result 4", "result 0")); // its pings had the new session
    // Detaches the sink and waits, so that no event calls back into the engine while the test
    // ends. The later Unadvise in stop_host does no harm.
    engine_->Unadvise(log_.get());
    settle();
}

} // namespace
