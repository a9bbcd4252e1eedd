/*
 * Drives the database of one account folder, which keeps its values in pref.db and filecache.db,
 * through its public calls. The cases write, close and open again to see what has lasted, and use
 * the sqlite3 program for the stored form, which they can do only while the database is closed.
 * The fixture listens for damage, full disks and error codes, and gathers them in one list in the
 * order of their arrival. It makes and destroys the database inside frame_.run, and fetches the
 * list there too.
 */
#include "sync_engine/state/stores/sync_database.h"

#include "framework/loaded_frame.h"
#include "plugin_support/com/module_frame.h"
#include "support/small_volume.h"
#include "sync_engine/state/stores/store_files.h"

#include <thread>

using testing::ElementsAre;
using testing::IsEmpty;

namespace halvesta {
namespace {

namespace fs = std::filesystem;

// Supplies the frame, the account folder "ann" and a database that is not yet open. As its own
// listener it must outlive the database, which the destructor therefore resets first.
class sync_database : public testing::Test, database_listener {
protected:
    sync_database() {
        // The module frame has to be in place before the database is made, and is taken away only
        // after the database is gone.
        plugin_support::module_frame = frame_.frame.get();
        frame_.run([&] { database_.emplace().set_listener(this); });
        // The folder must exist beforehand, since open does not make a missing one.
        fs::create_directory(account_);
    }
    ~sync_database() override {
        frame_.run([&] { database_.reset(); });
        plugin_support::module_frame = nullptr;
    }

    // Opening a second name without a close is allowed and switches the account.
    bool open(const std::string& name = "ann") {
        return database_->open(file_path::from_utf8(base_.path(name)));
    }

    // Returns what the listener has heard since the last call.
    std::vector<std::string> reports() {
        // The swap empties the list, so each call starts a new count. It runs in the frame, as the
        // making of the database does.
        std::vector<std::string> heard;
        frame_.run([&] { heard.swap(reports_); });
        return heard;
    }

    // base_ has to come before account_, which is built from it.
    const scratch_folder base_;
    const fs::path account_ = base_.native() / "ann";
    framework::loaded_frame frame_;
    std::optional<SyncDatabase> database_;

    bool write(const std::vector<file_node>& nodes) {
        return database_->write_nodes(pointers(nodes), store_error_code::put_local_entries);
    }
    // Writes no nodes, so that just the version changes.
    bool set_root_version(std::int32_t version) {
        return database_->write_nodes({}, store_error_code::put_local_entries, version);
    }
    // Returns the number of rows, or nothing if they cannot be read.
    std::optional<std::size_t> row_count() {
        std::vector<file_node> nodes;
        std::int64_t last_id = 0;
        return database_->read_journal(nodes, last_id, -1) ? std::optional(nodes.size()) : std::nullopt;
    }

private:
    void on_database_error() override { reports_.push_back("damage"); }
    void on_disk_full() override { reports_.push_back("full"); }
    void count_stat_code(std::int32_t code) override { reports_.push_back(std::to_string(code)); }

    std::vector<std::string> reports_;
};

TEST_F(sync_database, keeps_an_account_in_files_that_sqlite3_reads) {
    // The length is given because the second byte is zero and would otherwise end the text.
    // sqlite3 shows the four bytes as FF00807A.
    const std::string digest("\xFF\0\x80z", 4);
    ASSERT_TRUE(open());
    EXPECT_TRUE(database_->set_norvek_path(u"C:\\云") && database_->set_ua("bob") &&
                database_->set_ua("ann") && database_->set_upsec(digest) &&
                database_->set_space(0, 5LL << 32) && set_root_version(7));
    // Empty texts, a used space above the maximum and a negative one are all refused. The values
    // printed below show that the earlier ones were kept.
    EXPECT_FALSE(database_->set_norvek_path(u"") || database_->set_ua("") || database_->set_space(1, 0) ||
                 database_->set_space(-1, 1));
    EXPECT_EQ(database_->index_of_url("http://a/"), 0);
    const root_times times{.folder = 13'400'000'000'000'000, .cache = 0};
    EXPECT_TRUE(database_->set_root_times(times));
    // The id is above the signed 64-bit maximum. It is stored as the signed number with the same
    // bits, -81985529216486896, and must read back unsigned.
    constexpr std::uint64_t user_id = 0xFEDC'BA98'7654'3210;
    EXPECT_TRUE(database_->set_user_id(user_id));
    EXPECT_TRUE(write({{.key = make_path_key(u"/a"),
                        .path = u"/a",
                        .local = {local_state::pending,
                                  dir_flag::file,
                                  0,
                                  1,
                                  2,
                                  3,
                                  "\xEF",
                                  {{.index = 0, .hash = "\x01"}, {.index = 1, .hash = "\x02"}},
                                  "\xCD",
                                  pending_details{"\x0A"}}}}));
    // Without the close, sqlite3 would find the files locked.
    database_->close();

    EXPECT_EQ(run_sqlite3(account_ / "pref.db",
                          "PRAGMA user_version; SELECT key, iif(key = 'upsec', hex(value), value)"
                          " FROM config ORDER BY key"),
              "1\nmax_space|21474836480\nnorvek_path|C:\\云\nua|ann\nupsec|FF00807A\nused_space|0\n");
    // Byte strings of the journal are stored as lowercase hex, so "\xEF" becomes ef and the two
    // blocks 01;02. The server columns stay empty, as the node has no server record.
    EXPECT_EQ(
        run_sqlite3(account_ / "filecache.db",
                    "PRAGMA user_version; SELECT *, typeof(value) FROM config; SELECT * FROM file_journal"),
        "1\nroot_version|7|text\nknown_version|7|text\nurl_i0|http://a/|blob\nroot_times|13400000000000000 "
        "0|text\n"
        "user_id|-81985529216486896|text\n"
        "1|/a|40a220df9caca082898940de9ed9eef6|{\n\t\"is_dir\" : \"0\",\n\t\"old_gcid\" : \"0a\"\n}"
        "|cd|ef|01;02|0|1|2|3|0|||||||\n");

    ASSERT_TRUE(open());
    EXPECT_EQ(database_->get_norvek_path(), u"C:\\云");
    EXPECT_EQ(database_->get_ua(), "ann");
    EXPECT_EQ(database_->get_upsec(), digest);
    // An empty upsec removes the value, unlike an empty path or ua, which is refused. Clearing the
    // journal also sets both versions back to 0, but leaves the urls, root times and user id.
    EXPECT_TRUE(database_->set_upsec("") && database_->clear_journal());
    database_->close();

    ASSERT_TRUE(open());
    EXPECT_EQ(database_->get_upsec(), std::nullopt);
    EXPECT_EQ(database_->get_root_version(), 0);
    EXPECT_EQ(database_->get_known_version(), 0);
    EXPECT_EQ(database_->url_of_index(0), "http://a/");
    EXPECT_EQ(database_->get_root_times(), times);
    EXPECT_TRUE(database_->set_root_times(std::nullopt));
    database_->close();
    ASSERT_TRUE(open());
    EXPECT_EQ(database_->get_root_times(), std::nullopt);
    EXPECT_EQ(database_->get_user_id(), user_id);
    EXPECT_EQ(row_count(), 0);
    EXPECT_THAT(reports(), IsEmpty());
}

// Whoever has written the newer version may be an earlier version of the program, which knows nothing of
// them.
TEST_F(sync_database, keeps_what_was_sent_until_the_root_version_changes) {
    const sent_changes first{{make_path_key(u"/a"), {no_content_id, dir_flag::directory}},
                             {make_path_key(u"/b"), {}}};
    // The zero byte and the semicolon would break a stored form that used either as a separator
    // without encoding the value.
    const sent_changes second{{make_path_key(u"/b"), {std::string("\0;\xFF", 3), dir_flag::file}}};
    sent_changes both = first;
    both.insert(second.begin(), second.end());
    const auto open_again = [&] {
        database_->close();
        return open();
    };
    // Each ending changes the root version in its own way: by a write, by the reset to 0 that goes
    // with clearing, or from outside while the database is closed.
    const std::pair<const char*, std::function<void()>> endings[] = {
        {"a newer version", [&] { EXPECT_TRUE(set_root_version(8)); }},
        {"the journal is cleared", [&] { EXPECT_TRUE(database_->clear_journal()); }},
        {"an earlier program",
         [&] {
             database_->close();
             run_sqlite3(account_ / "filecache.db", "UPDATE config SET value = 9 WHERE key = 'root_version'");
             EXPECT_TRUE(open());
         }},
    };
    ASSERT_TRUE(open());
    for (const auto& [ending, end] : endings) {
        SCOPED_TRACE(ending);
        EXPECT_TRUE(database_->set_sent_changes(first) && open_again());
        EXPECT_EQ(database_->get_sent_changes(), first);
        // Writing the version that is already recorded is no change, so the sent changes must
        // outlast it.
        EXPECT_TRUE(set_root_version(database_->get_root_version()));
        EXPECT_TRUE(database_->set_sent_changes(both) && open_again());
        EXPECT_EQ(database_->get_sent_changes(), both);
        end();
        // Checked before and after another open, since the changes have to be gone from the file
        // as well as from memory.
        EXPECT_THAT(database_->get_sent_changes(), IsEmpty());
        EXPECT_TRUE(open_again());
        EXPECT_THAT(database_->get_sent_changes(), IsEmpty());
    }
}

TEST_F(sync_database, forgets_an_account_when_another_is_opened) {
    fs::create_directory(base_.native() / "bob");
    // The missing folder makes the open fail, yet the account that was open before must be
    // forgotten all the same.
    for (const auto& [other, opens] : {std::pair{"bob", true}, {"missing", false}}) {
        ASSERT_TRUE(open() && database_->set_norvek_path(u"C:\\A") && set_root_version(7));
        EXPECT_EQ(database_->index_of_url("http://a/"), 0);
        // The comparison ignores letter case and a backslash at the end.
        EXPECT_TRUE(database_->is_open_in(file_path::from_utf8(base_.path("ANN\\"))));

        EXPECT_EQ(open(other), opens);
        EXPECT_EQ(database_->is_open(), opens);
        EXPECT_EQ(database_->get_norvek_path(), std::nullopt);
        EXPECT_EQ(database_->get_root_version(), 0);
        EXPECT_EQ(database_->url_of_index(0), "");
    }
    // Nothing is open after the failed open, so every call has to refuse. An unreadable journal
    // does not count as empty, and being closed is no error to report.
    EXPECT_FALSE(database_->set_upsec("") || set_root_version(1) || database_->clear_journal() ||
                 row_count() || database_->is_journal_empty() || write(numbered_nodes(0, 1)));
    EXPECT_EQ(database_->index_of_url("http://a/"), -1);
    EXPECT_THAT(reports(), IsEmpty());
}

TEST_F(sync_database, makes_the_folder_and_all_its_files_private) {
    int file = 0;
    for (const char* state : {"new", "left open to all"}) {
        // On the first pass the folder is still empty. On the second it holds the files of the
        // first, now open to all, and the database has to narrow them again.
        fs::permissions(account_, fs::perms(0777));
        for (const auto& file : fs::directory_iterator(account_)) fs::permissions(file, fs::perms(0666));
        // The node number and the upsec text differ in each pass, so both stores have something to
        // write. The modes are checked before the close, while the journals lie beside the stores.
        ASSERT_TRUE(open() && database_->set_upsec(state) && write(numbered_nodes(++file, 1)));
        EXPECT_EQ(fs::status(account_).permissions(), fs::perms(0700)) << state;
        for (const char* name : {"pref.db", "pref.db-journal", "filecache.db", "filecache.db-journal"})
            EXPECT_EQ(fs::status(account_ / name).permissions(), fs::perms(0600)) << state << ' ' << name;
        database_->close();
    }
}

TEST_F(sync_database, numbers_a_new_url_after_the_highest_and_at_most_254) {
    // The first open only makes the files, so that sqlite3 has a config table to write to.
    ASSERT_TRUE(open());
    database_->close();
    ASSERT_EQ(run_sqlite3(account_ / "filecache.db",
                          "INSERT INTO config VALUES ('url_i0', 'a'), ('URL_I252', 'b')"),
              "");
    ASSERT_TRUE(open());
    // The key in capitals counts, so "b" is found at 252. "c" gets 253 although lower numbers are
    // free, "d" gets 254, and "e" finds none left. Known urls are still found after that.
    const std::pair<const char*, int> cases[] = {{"b", 252}, {"", -1},   {"c", 253}, {"d", 254},
                                                 {"e", -1},  {"c", 253}, {"a", 0}};
    for (const auto& [url, index] : cases) EXPECT_EQ(database_->index_of_url(url), index) << url;
}

TEST_F(sync_database, changes_no_value_that_a_full_disk_refuses) {
    const small_volume volume("tmpfs", 1 << 20);
    if (!volume) GTEST_SKIP() << "mounting is not allowed here";
    // The volume itself serves as the account folder.
    const file_path folder = file_path::from_utf8(volume.path(""));
    ASSERT_TRUE(database_->open(folder) && database_->set_ua("ann") && set_root_version(7));
    database_->close();

    std::ofstream(volume.native() / "filler") << std::string(1 << 20, 'x');
    // An existing store can be opened and read on a full disk, and only the writes fail.
    ASSERT_TRUE(database_->open(folder));
    EXPECT_FALSE(database_->set_ua("bob"));
    EXPECT_FALSE(set_root_version(8));
    EXPECT_EQ(database_->index_of_url("http://a/"), -1);
    // The getters must give the old values, so a value in memory may change only once its write
    // has succeeded.
    EXPECT_EQ(database_->get_ua(), "ann");
    EXPECT_EQ(database_->get_root_version(), 7);
    // Each refused write reports the full disk first and then its own code.
    EXPECT_THAT(reports(), ElementsAre("full", "31006", "full", "31011", "full", "31028"));

    fs::remove(volume.native() / "filler");
    // The refused url has used up no number, so this one gets 0.
    EXPECT_EQ(database_->index_of_url("http://b/"), 0);
    // The volume is destroyed before the fixture's database, so the files on it have to be closed
    // here.
    database_->close();
}

TEST_F(sync_database, sets_a_store_aside_that_is_damaged_at_the_open) {
    using spoiler = void (*)(const fs::path&);
    // The first replaces the whole content, the second sets a length of 5000, which is no multiple
    // of a page size, and the third spoils the page where the config table begins.
    const spoiler spoilers[] = {
        [](const fs::path& file) { std::ofstream(file) << std::string(5000, 'x'); },
        [](const fs::path& file) { fs::resize_file(file, 5000); },
        [](const fs::path& file) { damage_table(file, "config"); },
    };
    ASSERT_TRUE(open());
    for (const std::string name : {"pref.db", "filecache.db"}) {
        for (const spoiler spoil : spoilers) {
            // The store must be closed before its file is spoiled. In the first round this ends
            // the open above, later the one that closes the previous round.
            database_->close();
            spoil(account_ / name);
            const std::string damaged = content_on_disk(account_ / name);
            // The open that finds the damage fails, with one report, and moves the file away
            // unchanged. It does not start a new store, which is left to the next open.
            EXPECT_FALSE(open());
            EXPECT_THAT(reports(), ElementsAre("damage"));
            EXPECT_EQ(content_on_disk(account_ / (name + ".bad")), damaged);
            EXPECT_TRUE(open());
        }
    }
}

TEST_F(sync_database, reports_damage_from_a_thread_that_the_frame_is_waiting_for) {
    ASSERT_TRUE(open());
    database_->close();
    damage_table(account_ / "filecache.db", "file_journal");
    ASSERT_TRUE(open());
    // The temporary jthread is joined before the function ends, so the frame is blocked while the
    // damage is found. A report that waited for the frame would never return.
    frame_.run([&] { std::jthread([&] { EXPECT_EQ(row_count(), std::nullopt); }); });
    EXPECT_THAT(reports(), ElementsAre("damage"));
}

TEST_F(sync_database, is_read_by_other_threads_while_it_is_written_and_closed) {
    // The reader may meet the database open or closed, and so accepts a missing value. It is
    // stopped and joined at the end of the test, before the fixture destroys the database.
    const std::jthread reader([&](std::stop_token stop) {
        while (!stop.stop_requested()) {
            EXPECT_EQ(database_->get_norvek_path().value_or(u"C:\\Norvek"), u"C:\\Norvek");
            // Rows are written five at a time in one transaction, so any other remainder would
            // mean that a half-done write was seen.
            EXPECT_EQ(row_count().value_or(0) % 5, 0);
            std::this_thread::sleep_for(std::chrono::microseconds(100)); // the lock is not fair
        }
    });
    for (int i = 0; i < 20; ++i) {
        EXPECT_TRUE(open() && database_->set_norvek_path(u"C:\\Norvek") && write(numbered_nodes(5 * i, 5)));
        database_->close();
    }
}

} // namespace
} // namespace halvesta
