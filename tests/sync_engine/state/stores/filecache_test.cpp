#include "sync_engine/state/stores/filecache.h"

#include "support/small_volume.h"
#include "sync_engine/state/stores/store_files.h"

#include <gmock/gmock.h>

using testing::ElementsAre;
using testing::FieldsAre;
using testing::IsEmpty;
using testing::UnorderedElementsAre;

namespace halvesta {
namespace {

namespace fs = std::filesystem;
using code = store_error_code;

const std::string new_file = R"({"is_dir":"0","old_gcid":""})";
const std::string edited_file = R"({"is_dir":"0","old_gcid":"aa"})";

class filecache : public testing::Test, store_owner {
protected:
    filecache() { use(folder_.path("filecache.db")); }
    void use(const std::string& path) { store_.set_path(file_path::from_utf8(path), this); }

    std::vector<file_node> nodes() {
        std::vector<file_node> read;
        EXPECT_TRUE(store_.read_journal(read, 0, -1));
        return read;
    }
    file_node node() { return nodes().at(0); }

    // Makes a store with three rows and leaves it closed.
    void create_store() {
        ASSERT_TRUE(store_.open() && store_.put_local_entries(numbered_rows(0, 3), position_) &&
                    store_.close());
    }

    const scratch_folder folder_;
    const fs::path file_ = folder_.native() / "filecache.db";
    int damage_reports_ = 0;
    std::vector<code> errors_;
    FileCacheSqlite store_;
    std::int32_t position_ = 99;

    const path_key key_{"k\0\xFF", 3};
    const std::span<const path_key> keys_{&key_, 1};

private:
    void on_store_damaged() override { ++damage_reports_; }
    void count_store_error(code error) override { errors_.push_back(error); }
};

TEST_F(filecache, follows_a_local_file_from_its_creation_to_its_removal) {
    ASSERT_TRUE(store_.open());
    ASSERT_TRUE(store_.put_local_entry({"/云.txt", key_, "first", new_file, 1, dir_flag::file, 2, 3, 4}));
    EXPECT_EQ(node().path, u"/云.txt");
    EXPECT_THAT(node().local, FieldsAre(local_state::pending, dir_flag::file, 4, 1, 2, 3, "", IsEmpty(),
                                        new_file, "first"));

    const std::int64_t big = 5LL << 32;
    const std::vector<block_base> blocks{{.index = 0, .hash = "one"}, {.index = 1, .hash = "two"}};
    ASSERT_TRUE(store_.put_local_entry(
        {"/other", key_, "second", edited_file, big, dir_flag::file, big + 1, big + 2, 5}));
    ASSERT_TRUE(store_.set_local_hash({key_, "content", blocks}));
    EXPECT_EQ(node().path, u"/云.txt");
    EXPECT_THAT(node().local, FieldsAre(local_state::pending, dir_flag::file, 5, big, big + 1, big + 2,
                                        "content", blocks, new_file, "second"));

    ASSERT_TRUE(store_.clear_pending(key_));
    EXPECT_EQ(node().local.state, local_state::synced);
    EXPECT_EQ(node().local.action_id, "");
    EXPECT_EQ(store_.find_unbound_by_hash("content"), key_);
    EXPECT_EQ(store_.find_unbound_by_hash("other"), std::nullopt);

    ASSERT_TRUE(store_.mark_local_removed({key_, "third", edited_file}));
    EXPECT_THAT(node().local, FieldsAre(local_state::removed, dir_flag::unknown, -1, -1, -1, -1, "",
                                        IsEmpty(), edited_file, "third"));
    ASSERT_TRUE(store_.clear_local_batch(keys_, position_));
    EXPECT_THAT(node().local,
                FieldsAre(local_state::none, dir_flag::file, 0, 0, 0, 0, "", IsEmpty(), "", ""));

    ASSERT_TRUE(store_.put_local_entry({.key = key_, .pending_details = new_file}));
    EXPECT_EQ(node().local.pending_details, new_file);
    ASSERT_TRUE(store_.delete_entry(key_));
    EXPECT_TRUE(store_.clear_pending(key_));
    EXPECT_THAT(nodes(), IsEmpty());
}

TEST_F(filecache, follows_the_server_side_and_takes_no_url_index_for_a_removal) {
    const auto put = [&](const server_row& row) { return store_.put_server_entries({&row, 1}, position_); };
    const auto remove = [&](const server_removed_row& row) {
        return store_.mark_server_removed_batch({&row, 1}, position_);
    };
    ASSERT_TRUE(store_.open());
    ASSERT_TRUE(put({"/a", key_, "content", 7, dir_flag::file, 255}));
    EXPECT_THAT(node().server,
                FieldsAre(server_state::changed, dir_flag::file, 255, 7, "content", IsEmpty()));
    EXPECT_EQ(node().local.state, local_state::none);
    ASSERT_TRUE(store_.set_local_hash({key_, "local"}));
    EXPECT_EQ(store_.find_unbound_by_hash("local"), std::nullopt);

    ASSERT_TRUE(remove({key_, "old", dir_flag::file}));
    EXPECT_THAT(node().server, FieldsAre(server_state::removed, dir_flag::file, -1, -1, "old", IsEmpty()));
    ASSERT_TRUE(put({"/a", key_, "folder", 0, dir_flag::directory, 1}));
    EXPECT_THAT(node().server,
                FieldsAre(server_state::changed, dir_flag::directory, 1, 0, "folder", IsEmpty()));
    ASSERT_TRUE(remove({key_, "", dir_flag::directory}));
    EXPECT_EQ(node().server.state, server_state::removed);

    ASSERT_TRUE(store_.clear_server(key_));
    EXPECT_EQ(node().server.state, server_state::none);
    EXPECT_EQ(store_.find_unbound_by_hash("local"), key_);
}

TEST_F(filecache, derives_the_state_of_a_path_without_a_hash_from_its_details) {
    const struct {
        dir_flag dir;
        std::string details;
        local_state state;
    } cases[] = {
        {dir_flag::file, "", local_state::none},
        {dir_flag::file, new_file, local_state::pending},
        {dir_flag::file, new_file, local_state::pending},
        {dir_flag::file, edited_file, local_state::removed},
        {dir_flag::file, "{garbled", local_state::none},
        {dir_flag::directory, "", local_state::synced},
        {dir_flag::directory, "{}", local_state::pending},
        {dir_flag::file, "", local_state::none},
    };
    auto rows = numbered_rows(0, std::size(cases));
    std::vector<pending_details_row> details;
    for (std::size_t i = 0; i < rows.size(); ++i) {
        rows[i].dir = cases[i].dir;
        details.push_back({rows[i].key, cases[i].details});
    }
    ASSERT_TRUE(store_.open() && store_.put_local_entries(rows, position_));
    ASSERT_TRUE(store_.set_pending_details_batch(details, position_));
    const auto read = nodes();
    for (std::size_t i = 0; i < rows.size(); ++i) EXPECT_EQ(read.at(i).local.state, cases[i].state) << i;

    std::vector<file_node> some;
    EXPECT_TRUE(store_.read_journal(some, 2, 1));
    EXPECT_THAT(some, ElementsAre(testing::Field(&file_node::path, u"/2")));
}

TEST_F(filecache, tells_how_much_of_a_failed_batch_is_stored) {
    create_store();
    ASSERT_EQ(
        run_sqlite3(file_,
                    "CREATE TRIGGER t BEFORE INSERT ON file_journal BEGIN SELECT CASE new.server_path"
                    " WHEN '/22' THEN RAISE(ABORT, 'no') WHEN '/32' THEN RAISE(ROLLBACK, 'no') END; END"),
        "");
    ASSERT_TRUE(store_.open());
    EXPECT_TRUE(store_.put_local_entries({}, position_));
    EXPECT_EQ(position_, -1);

    auto with_empty_key = numbered_rows(10, 5);
    with_empty_key[2].key.clear();
    const struct {
        std::vector<local_row> rows;
        std::int32_t stored;
        std::size_t errors;
    } cases[] = {{with_empty_key, 2, 0}, {numbered_rows(20, 5), 2, 1}, {numbered_rows(30, 5), 0, 1}};
    for (const auto& c : cases) {
        const std::size_t before = nodes().size();
        errors_.clear();
        EXPECT_FALSE(store_.put_local_entries(c.rows, position_));
        EXPECT_EQ(position_, c.stored);
        EXPECT_EQ(nodes().size(), before + c.stored);
        EXPECT_EQ(errors_, std::vector(c.errors, code::put_local_entries));
    }
    EXPECT_TRUE(store_.put_local_entries(numbered_rows(40, 5), position_));
    EXPECT_EQ(position_, 4);
}

TEST_F(filecache, fails_when_any_statement_fails) {
    create_store();
    ASSERT_EQ(
        run_sqlite3(file_,
                    "ALTER TABLE config RENAME value TO other; ALTER TABLE file_journal RENAME id TO other;"
                    "CREATE TRIGGER t BEFORE DELETE ON file_journal BEGIN SELECT RAISE(ABORT, 'no'); END"),
        "");
    ASSERT_TRUE(store_.open());
    const server_row row{"/0", "0", "content"};
    EXPECT_FALSE(store_.put_server_entries({&row, 1}, position_));
    EXPECT_FALSE(store_.set_config("root_version", "1"));
    EXPECT_FALSE(store_.clear_journal());
    EXPECT_THAT(errors_, ElementsAre(code::put_server_entries, code::set_config, code::cache_clear));
    EXPECT_EQ(nodes().size(), 3);
}

TEST_F(filecache, stores_nothing_of_a_batch_that_fills_the_disk_and_goes_on_later) {
    const small_volume volume("tmpfs", 1 << 20);
    if (!volume) GTEST_SKIP() << "mounting is not allowed here";
    const fs::path filler = volume.native() / "filler";
    const auto fill = [&] { std::ofstream(filler) << std::string(1 << 20, 'x'); };
    use(volume.path("filecache.db"));
    fill();
    EXPECT_FALSE(store_.open());
    fs::remove(filler);
    create_store();

    fill();
    ASSERT_TRUE(store_.open());
    const auto rows = numbered_rows(3, 500);
    EXPECT_FALSE(store_.put_local_entries(rows, position_));
    EXPECT_EQ(position_, 0);
    fs::resize_file(filler,
                    fs::file_size(filler) - 40'000); // room for SQLite's journal: now the commit fails
    EXPECT_FALSE(store_.put_local_entries(rows, position_));
    EXPECT_EQ(position_, 0);
    EXPECT_EQ(nodes().size(), 3);
    EXPECT_THAT(errors_, ElementsAre(testing::_, code::put_local_entries, code::put_local_entries));

    fs::remove(filler);
    EXPECT_TRUE(store_.put_local_entries(rows, position_));
    EXPECT_TRUE(store_.close());
    EXPECT_EQ(run_sqlite3(volume.native() / "filecache.db",
                          "PRAGMA integrity_check; SELECT count(*) FROM file_journal"),
              "ok\n503\n");
    EXPECT_EQ(damage_reports_, 0);
}

TEST_F(filecache, reports_damage_once_an_operation_and_sets_the_file_aside_at_the_close) {
    create_store();
    damage_table(file_, "file_journal");
    ASSERT_TRUE(store_.open());
    std::vector<file_node> read;
    EXPECT_FALSE(store_.read_journal(read, 0, -1));
    EXPECT_FALSE(store_.put_local_entries(numbered_rows(3, 2), position_));
    EXPECT_EQ(position_, 0);
    EXPECT_EQ(damage_reports_, 2);
    EXPECT_THAT(errors_, IsEmpty());

    EXPECT_TRUE(store_.close());
    EXPECT_THAT(names_on_disk(folder_.native()), ElementsAre("filecache.db.bad"));
    EXPECT_TRUE(store_.open() && store_.close());
    EXPECT_THAT(names_on_disk(folder_.native()), UnorderedElementsAre("filecache.db", "filecache.db.bad"));
}

TEST_F(filecache, leaves_a_file_of_another_version_alone) {
    create_store();
    for (const std::string version : {"0", "2"}) {
        run_sqlite3(file_, "PRAGMA user_version = " + version);
        const std::string before = content_on_disk(file_);
        EXPECT_FALSE(store_.open());
        EXPECT_FALSE(store_.clear_all());
        EXPECT_EQ(content_on_disk(file_), before);
    }
    EXPECT_EQ(damage_reports_, 0);
}

TEST_F(filecache, keeps_others_out_from_its_open_on) {
    create_store();
    ASSERT_TRUE(store_.open());
    FileCacheSqlite second;
    second.set_path(file_path::from_utf8(folder_.path("filecache.db")), nullptr);
    EXPECT_FALSE(second.open());
    EXPECT_THAT(run_sqlite3(file_, "SELECT * FROM config"), testing::HasSubstr("locked"));
    EXPECT_TRUE(store_.clear_all());
    EXPECT_THAT(nodes(), IsEmpty());
    EXPECT_TRUE(store_.remove_files());
    EXPECT_THAT(names_on_disk(folder_.native()), IsEmpty());
}

} // namespace
} // namespace halvesta
