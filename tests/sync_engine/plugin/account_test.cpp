// The account's folder: its stores, its sync root and its settings.
#include "interfaces/frame/speed_limit.h"
#include "interfaces/host/stat_dat.h"
#include "plugin_support/url/proxy_info.h"
#include "sync_engine/plugin/engine_test.h"

#include <sqlite3.h>

namespace {

using plugin_support::proxy_info;
using testing::HasSubstr;
using testing::Not;

class account : public engine_test {
protected:
    std::filesystem::path file(const std::string& name) const { return data_.native() / "accounts" / name; }

    // Runs statements on Anna's "filecache.db" while the engine has closed it. Returns the last value read.
    std::string in_file_cache(const char* statements) const {
        engine_->CloseAccountData();
        std::string value;
        sqlite3* store = nullptr;
        sqlite3_open(file("anna/filecache.db").c_str(), &store);
        const auto keep = [](void* target, int, char** row, char**) {
            *static_cast<std::string*>(target) = row[0];
            return 0;
        };
        EXPECT_EQ(sqlite3_exec(store, statements, keep, &value, nullptr), SQLITE_OK) << sqlite3_errmsg(store);
        sqlite3_close(store);
        EXPECT_EQ(open(u"anna"), S_OK);
        return value;
    }
    void fill_journal() const {
        in_file_cache("INSERT INTO file_journal (server_path, path_hash) VALUES ('/a', 'a');"
                      "REPLACE INTO config VALUES ('root_version', '7')");
    }
    std::string journal() const {
        return in_file_cache("SELECT (SELECT count(*) FROM file_journal) || ' at version ' || value "
                             "FROM config WHERE key = 'root_version'");
    }

    void set_proxy(const proxy_info& proxy) const {
        proxy_record record{};
        proxy.to_record(record);
        EXPECT_EQ(engine_->SetProxy(&record, 0), S_OK);
    }
    std::string proxy() const {
        proxy_record record{};
        EXPECT_EQ(engine_->GetProxy(&record, nullptr), S_OK);
        return std::string(record.host.data) + ' ' + record.password.data;
    }

    // Returns the upload and the download limit.
    std::pair<std::int32_t, std::int32_t> limits() const {
        settle();
        std::pair<std::int32_t, std::int32_t> both;
        engine_->GetUploadSpeedLimit(&both.first);
        engine_->GetDownloadSpeedLimit(&both.second);
        return both;
    }
};

TEST_F(account, a_name_cannot_lead_out_of_the_base_folder) {
    start_host();
    for (const char16_t* name : {u"", u".", u"..", u"..\\anna", u"../anna", u"a/b", u"anna\\"})
        EXPECT_EQ(open(name), S_FALSE) << platform::to_utf8(name);
    EXPECT_EQ(open(nullptr), S_FALSE);
    EXPECT_FALSE(exists(file("")));

    EXPECT_EQ(open(u"..anna"), S_OK);
    EXPECT_EQ(status(file("..anna")).permissions(), std::filesystem::perms::owner_all);
}

TEST_F(account, stores_that_do_not_open_are_reported) {
    data_.write("accounts/file");
    data_.write("accounts/damaged/filecache.db", std::string(4096, 'x'));
    start_host();
    ASSERT_EQ(open(u"anna"), S_OK);
    engine_->SetSyncFolder(sync_folder_.c_str());

    EXPECT_EQ(open(u"file"), S_FALSE);
    EXPECT_EQ(stored_folder(), u"");
    EXPECT_EQ(open(u"damaged"), S_FALSE);
    log_->next("database_error");
    engine_->SetUploadSpeedLimit(77);
    EXPECT_EQ(engine_->ResetSyncData(), S_FALSE);
    EXPECT_THAT(content_on_disk(file("anna/info.dat")), Not(HasSubstr("77")));

    EXPECT_EQ(open(u"damaged"), S_OK);
}

TEST_F(account, another_one_replaces_it_until_syncing_starts) {
    start_host();
    sign_up();
    log_in();
    engine_->SetSyncFolder(u"C:\\Anna\\");

    EXPECT_EQ(open(u"bert"), S_OK);
    EXPECT_EQ(stored_account(), "!:0");
    EXPECT_EQ(stored_folder(), u"");
    engine_->Start(); // without a folder

    log_in();
    engine_->Start();
    EXPECT_EQ(open(u"bert"), S_FALSE);
    EXPECT_EQ(open(u"ANNA"), S_OK);
    EXPECT_EQ(stored_account(), "anna:16");
    EXPECT_EQ(stored_folder(), u"C:\\Anna");

    engine_->CloseAccountData();
    EXPECT_EQ(stored_account(), "!:0");
    EXPECT_EQ(open(u"bert"), S_FALSE);
}

TEST_F(account, a_log_in_under_way_does_not_end_up_in_the_next_account) {
    start_host();
    sign_up(u"anna");
    sign_up(u"bert");
    set_switches("login late 600000 x1");
    ASSERT_EQ(open(u"anna"), S_OK);
    engine_->Login(u"anna", u"secret");
    wait_for_late_answer("login");
    log_in(u"bert");
    EXPECT_EQ(stored_account(), "bert:16");
}

// With Bert's session, Anna's journal would send her files and removals to his account.
TEST_F(account, its_stores_never_meet_the_session_of_another) {
    start_host();
    sign_up(u"anna");
    sign_up(u"bert");
    engine_->Login(u"bert", u"secret");
    EXPECT_EQ(log_->next_result(), "result 0");
    ASSERT_EQ(open(u"anna"), S_OK);
    engine_->SetSyncFolder(sync_folder_.c_str());
    engine_->Start();
    EXPECT_THAT(log_->next("status"), HasSubstr("Not logged in"));

    engine_->Login(u"ANNA", u"secret");
    EXPECT_EQ(log_->next_result(), "result 0");
    engine_->Login(u"bert", u"secret");
    EXPECT_EQ(log_->next_result(), "result 1");
    EXPECT_EQ(stored_account(), "ANNA:16");
    engine_->RequestAuthCode();
    EXPECT_THAT(log_->next("auth"), HasSubstr("auth 140")); // her session goes on
}

TEST_F(account, a_sink_that_opens_another_one_ends_the_log_in) {
    std::atomic<const char*> opening_event = nullptr;
    on_event_ = [&](const std::string& line) {
        if (!opening_event || !line.starts_with(opening_event)) return;
        opening_event = nullptr;
        EXPECT_EQ(open(u"bert"), S_OK);
    };
    start_host();
    sign_up(u"anna");
    sign_up(u"bert");
    for (const char* event : {"result 4", "space"}) {
        ASSERT_EQ(open(u"anna"), S_OK);
        opening_event = event;
        engine_->Login(u"anna", u"secret");
        log_->next(event);
        engine_->Login(u"bert", u"wrong");
        EXPECT_EQ(log_->next_result(), "result 1") << event;
        EXPECT_EQ(stored_account(), "!:0") << event;
    }
    stop_host();
}

TEST_F(account, the_journal_is_kept_only_for_its_own_sync_root) {
    start_host();
    ASSERT_EQ(open(u"anna"), S_OK);
    engine_->SetSyncFolder(u"C:\\Sync");
    fill_journal();

    for (const char16_t* same : {u"C:\\Sync", u"c:\\Sync\\", u""}) engine_->SetSyncFolder(same);
    EXPECT_EQ(journal(), "1 at version 7");

    engine_->SetSyncFolder(u"C:\\sync"); // on Linux this may be another folder
    EXPECT_EQ(journal(), "0 at version 0");
    EXPECT_EQ(stored_folder(), u"C:\\sync");

    fill_journal();
    in_file_cache("REPLACE INTO config VALUES ('root_times', '1 1')");
    EXPECT_EQ(engine_->ResetSyncData(), S_OK);
    EXPECT_EQ(journal(), "0 at version 0");
    EXPECT_EQ(in_file_cache("SELECT value FROM config WHERE key = 'root_times'"), "none"); // any may be taken

    fill_journal();
    engine_->Start();
    engine_->SetSyncFolder(u"C:\\Other");
    EXPECT_EQ(journal(), "1 at version 7");
    EXPECT_EQ(stored_folder(), u"C:\\sync");
}

TEST_F(account, may_have_a_whole_drive_as_its_sync_folder) {
    start_host();
    ASSERT_EQ(open(u"anna"), S_OK);
    engine_->SetSyncFolder(u"C:\\");
    EXPECT_EQ(open(u"anna"), S_OK); // waits for the call before
    EXPECT_EQ(stored_folder(), u"C:\\");
}

// The account of this name on another service has another id.
TEST_F(account, the_journal_is_kept_only_for_its_own_account_of_the_service) {
    constexpr const char* foreign = "REPLACE INTO config VALUES ('user_id', '7')";
    start_host();
    sign_up();
    log_in();
    fill_journal();
    log_in();
    EXPECT_EQ(journal(), "1 at version 7");
    in_file_cache("DELETE FROM config WHERE key = 'user_id'"); // as before ids were stored
    EXPECT_EQ(journal(), "1 at version 7");
    in_file_cache(foreign); // opens the account in the session of another
    EXPECT_EQ(journal(), "0 at version 0");

    stop_host();
    start_host();
    ASSERT_EQ(open(u"anna"), S_OK);
    fill_journal();
    in_file_cache(foreign);
    EXPECT_EQ(journal(), "1 at version 7");
    in_file_cache("CREATE TRIGGER stuck BEFORE DELETE ON file_journal BEGIN SELECT RAISE(FAIL, 'no'); END");
    engine_->Login(u"anna", u"secret");
    EXPECT_EQ(log_->next_result(), "result 6");
    EXPECT_EQ(journal(), "1 at version 7"); // a journal without its version would undo the latest edits
    in_file_cache("DROP TRIGGER stuck");
    log_in();
    EXPECT_EQ(journal(), "0 at version 0");
}

TEST_F(account, the_sync_root_stays_if_the_journal_cannot_be_cleared) {
    start_host();
    ASSERT_EQ(open(u"anna"), S_OK);
    engine_->SetSyncFolder(u"C:\\Sync");
    fill_journal();
    in_file_cache("CREATE TRIGGER stuck BEFORE DELETE ON file_journal BEGIN SELECT RAISE(FAIL, 'no'); END");
    engine_->SetSyncFolder(u"C:\\Other");
    settle();
    EXPECT_EQ(stored_folder(), u"C:\\Sync");
}

TEST_F(account, a_new_one_keeps_the_proxy_in_force_and_a_known_one_brings_its_own) {
    const std::string password = "a;b" + std::string(250, 'c');
    start_host();
    set_proxy({plugin_support::SOCKS5_PROXY, "127.0.0.2", 1080, "user", password});
    ASSERT_EQ(open(u"anna"), S_OK);
    EXPECT_EQ(proxy(), "127.0.0.2 " + password);

    ASSERT_EQ(open(u"bert"), S_OK);
    set_proxy({plugin_support::HTTP_PROXY, "127.0.0.3", 8080});
    stop_host();
    start_host();
    EXPECT_EQ(proxy(), "127.0.0.3 ");
    ASSERT_EQ(open(u"anna"), S_OK);
    EXPECT_EQ(proxy(), "127.0.0.2 " + password);

    remove(file("anna/info.dat"));
    engine_->ResetSyncData();
    EXPECT_EQ(proxy(), " ");
}

TEST_F(account, a_speed_limit_reaches_its_limiter_within_bounds) {
    start_host();
    const std::pair<std::int32_t, std::uint32_t> cases[] = {
        {5, 20 << 10}, {100, 100 << 10}, {4'194'304, 0xFFFFFC00}, {0, 20 << 10}, {-1, 0xFFFFFC00}};
    for (const auto& [limit, bytes_per_second] : cases) {
        engine_->SetDownloadSpeedLimit(limit);
        EXPECT_EQ(limits().second, limit);
        std::uint32_t in_force = 0;
        host_service<ISpeedLimit>(SID_DownloadSpeedLimit)->GetLimit(&in_force);
        EXPECT_EQ(in_force, bytes_per_second) << limit;
        std::int64_t published = 0; // for the download manager
        host_service<ISetting>()->GetInt64({3, "env"}, {25, "user_download_speed_limit"}, &published);
        EXPECT_EQ(published, limit < 0 ? -1 : std::int64_t{bytes_per_second}) << limit;
    }
}

TEST_F(account, speed_limits_belong_to_the_account_and_a_new_one_adopts_those_in_force) {
    start_host();
    engine_->SetUploadSpeedLimit(30);
    ASSERT_EQ(open(u"anna"), S_OK);
    EXPECT_EQ(limits(), std::pair(30, -1));
    EXPECT_THAT(content_on_disk(file("anna/info.dat")), HasSubstr("user_upload_speed_limit=30"));
    ASSERT_EQ(open(u"bert"), S_OK);
    engine_->SetDownloadSpeedLimit(40);
    ASSERT_EQ(open(u"anna"), S_OK);
    EXPECT_EQ(limits(), std::pair(30, -1));

    engine_->ResetSyncData();
    EXPECT_EQ(limits(), std::pair(30, -1));
    remove(file("anna/info.dat"));
    engine_->ResetSyncData();
    EXPECT_EQ(limits(), std::pair(-1, -1));
}

TEST_F(account, a_speed_mode_only_covers_the_speed_limits) {
    const auto restart_in_mode = [&](std::int64_t mode) {
        stop_host();
        host_service<IStatDat>()->SetInt64({3, "env"}, {14, "speed_mode_key"}, mode);
        start_host();
    };
    start_host();
    engine_->SetUploadSpeedLimit(30);

    restart_in_mode(1);
    EXPECT_EQ(limits(), std::pair(1, 1));
    restart_in_mode(2);
    EXPECT_EQ(limits(), std::pair(0, 0));
    restart_in_mode(0);
    EXPECT_EQ(limits(), std::pair(30, -1));
}

} // namespace
