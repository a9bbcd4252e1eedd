/*
 * Runs the store of local and server file records against real database files, with the sqlite3
 * program looking at or changing those files from outside. The fixture is also the store's owner,
 * so damage reports and error codes come back to it and can be compared after each step. Many
 * cases make a store with three rows, close it, alter the file and open it again. The close
 * matters, because an open store locks out sqlite3.
 */
#include "sync_engine/state/stores/filecache.h"

#include "support/small_volume.h"
#include "sync_engine/base/numbers.h"
#include "sync_engine/state/stores/store_files.h"

#include <gmock/gmock.h>

using testing::ElementsAre;
using testing::IsEmpty;
using testing::UnorderedElementsAre;

namespace halvesta {
namespace {

namespace fs = std::filesystem;
using code = store_error_code;

// Goes with the writes whose code does not matter in itself. When such a write fails, the store
// passes the same code to count_store_error, so it turns up in errors_.
const code some_operation = code::put_local_entries;

class filecache : public testing::Test, store_owner {
protected:
    // Sets only the path. Opening is left to each case, since many must prepare the file first.
    filecache() { use(folder_.path("filecache.db")); }
    void use(const std::string& path) { store_.set_path(file_path::from_utf8(path), this); }

    // The pointers lead into the caller's vector, which outlives the call, so nothing is copied
    // here.
    bool write(const std::vector<file_node>& nodes) {
        return store_.write_nodes(pointers(nodes), some_operation);
    }
    // Reads from id 0 with a limit of -1, which gives the whole journal. It uses EXPECT, since
    // ASSERT cannot stand in a function that returns a value.
    std::vector<file_node> nodes() {
        std::vector<file_node> read;
        std::int64_t last_id = 0;
        EXPECT_TRUE(store_.read_journal(read, last_id, -1));
        return read;
    }

    // Makes a store with three rows and leaves it closed.
    void create_store() { ASSERT_TRUE(store_.open() && write(numbered_nodes(0, 3)) && store_.close()); }

    // The order of these members matters. file_ is built from folder_, and store_ comes last so
    // that it is destroyed first, while the counters it reports to and the folder of its file
    // still exist.
    const scratch_folder folder_;
    const fs::path file_ = folder_.native() / "filecache.db";
    int damage_reports_ = 0;
    std::vector<code> errors_;
    FileCacheSqlite store_;

private:
    void on_store_damaged() override { ++damage_reports_; }
    void on_disk_full() override {}
    void count_store_error(code error) override { errors_.push_back(error); }
};

// Compares field by field, so that a failure names the field that differs.
void expect_equal(const local_record& a, const local_record& b) {
    EXPECT_EQ(a.state, b.state);
    EXPECT_EQ(a.dir, b.dir);
    EXPECT_EQ(a.url_index, b.url_index);
    EXPECT_EQ(a.size, b.size);
    EXPECT_EQ(a.mtime, b.mtime);
    EXPECT_EQ(a.ctime, b.ctime);
    EXPECT_EQ(a.gcid, b.gcid);
    EXPECT_EQ(a.block_list, b.block_list);
    EXPECT_EQ(a.action_id, b.action_id);
    EXPECT_EQ(a.details, b.details);
}

void expect_equal(const server_record& a, const server_record& b) {
    EXPECT_EQ(a.state, b.state);
    EXPECT_EQ(a.dir, b.dir);
    EXPECT_EQ(a.url_index, b.url_index);
    EXPECT_EQ(a.size, b.size);
    EXPECT_EQ(a.gcid, b.gcid);
    EXPECT_EQ(a.block_list, b.block_list);
}

// Each case replaces the row of the one before it.
TEST_F(filecache, reads_every_node_as_it_was_written) {
    // This is 21474836480, whose low 32 bits are all zero, so a size or time cut to 32 bits would
    // read back as 0.
    const std::int64_t big = 5LL << 32;
    const std::vector<block_base> blocks{{.index = 0, .hash = "one"}, {.index = 1, .hash = "two"}};
    const local_record edited{
        local_state::pending,  dir_flag::file, 5, big, big + 1, big + 2, "", {}, "action",
        pending_details{"old"}};
    const server_record changed{server_state::changed, dir_flag::file, 255, big, "content", {}};
    const struct {
        const char* what;
        local_record local;
        server_record server;
    } cases[] = {
        {"a new file", {local_state::pending, dir_flag::file, 0, 1, 2, 3, "", {}, "id", pending_details()}},
        {"an edited file that is not hashed", edited},
        {"a changed one that is",
         {local_state::pending, dir_flag::file, 5, big, 1, 2, "content", blocks, "id",
          pending_details{"old"}}},
        {"a synced file", {local_state::synced, dir_flag::file, 0, 3, 2, 1, "content", blocks}},
        {"a synced folder", {local_state::synced, dir_flag::directory, 0, 0, 2, 1, no_content_id}},
        {"a new folder",
         {local_state::pending,
          dir_flag::directory,
          0,
          0,
          2,
          1,
          no_content_id,
          {},
          "id",
          pending_details{"", dir_flag::directory}}},
        {"a removed folder",
         {local_state::removed,
          dir_flag::unknown,
          -1,
          -1,
          -1,
          -1,
          "",
          {},
          "id",
          pending_details{no_content_id, dir_flag::directory}}},
        {"edited here and on the server", edited, changed},
        {"removed on the server", edited, {server_state::removed, dir_flag::file, -1, -1, "content"}},
        {"a folder that is removed there", edited, {server_state::removed, dir_flag::directory, -1, -1}},
    };
    ASSERT_TRUE(store_.open());
    file_node node = numbered_nodes(1, 1)[0];
    node.path = u"/云.txt";
    // The key is made from the path, so it has to be renewed after the path is changed. It then
    // stays the same for all the cases, which is why each read finds exactly one row.
    node.key = make_path_key(node.path);
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        node.local = c.local;
        node.server = c.server;
        ASSERT_TRUE(write({node}));
        const auto read = nodes();
        ASSERT_EQ(read.size(), 1);
        EXPECT_EQ(read[0].path, u"/云.txt");
        expect_equal(read[0].local, c.local);
        expect_equal(read[0].server, c.server);
    }

    // A row lives as long as one of its sides has something to say. With only the server side set
    // it stays and its local state reads as none, and with both sides empty the write deletes it.
    node.local = {};
    node.server = changed;
    ASSERT_TRUE(write({node}));
    EXPECT_EQ(nodes().at(0).local.state, local_state::none);
    node.server = {};
    ASSERT_TRUE(write({node}));
    EXPECT_TRUE(store_.is_journal_empty());
}

// Without these, a removal could not be committed.
TEST_F(filecache, adds_what_another_program_has_left_out_of_a_removal) {
    create_store();
    // The row has a local_dir of -1 but neither an action id nor details. It reads as a removed
    // folder, and the store supplies the details and an action id of 16 bytes.
    run_sqlite3(file_,
                "DELETE FROM file_journal; "
                "INSERT INTO file_journal (server_path, path_hash, local_dir) VALUES ('/d', 'key', -1)");
    ASSERT_TRUE(store_.open());
    const local_record removal = nodes().at(0).local;
    EXPECT_EQ(removal.state, local_state::removed);
    EXPECT_EQ(removal.details, (pending_details{"", dir_flag::directory}));
    EXPECT_EQ(removal.action_id.size(), 16);
}

TEST_F(filecache, reads_the_journal_in_parts) {
    // A node with nothing but a key deletes its row, so "/1" goes and six of the seven rows
    // remain.
    ASSERT_TRUE(store_.open() && write(numbered_nodes(0, 7)) &&
                write({{.key = numbered_nodes(1, 1)[0].key}}));
    std::vector<std::size_t> sizes;
    std::vector<file_node> read;
    std::int64_t last_id = 0;
    do {
        // Each call appends to the vector and moves last_id on. The first reads "/0", "/2", "/3"
        // and "/4", the second adds "/5" and "/6", and the third finds nothing more yet still
        // succeeds.
        ASSERT_TRUE(store_.read_journal(read, last_id, 4));
        sizes.push_back(read.size());
    } while (sizes.size() < 3);
    EXPECT_THAT(sizes, ElementsAre(4, 6, 6));
    EXPECT_EQ(read.back().path, u"/6");
}

TEST_F(filecache, stores_all_of_an_operation_or_nothing) {
    create_store();
    // The trigger refuses the third of the five nodes "/10" to "/14", so two inserts have already
    // been made when the write fails and have to be rolled back.
    ASSERT_EQ(run_sqlite3(file_, "CREATE TRIGGER t BEFORE INSERT ON file_journal WHEN new.server_path = '/12'"
                                 " BEGIN SELECT RAISE(ABORT, 'no'); END"),
              "");
    ASSERT_TRUE(store_.open());
    const auto nodes_with_a_bad_one = numbered_nodes(10, 5);
    EXPECT_FALSE(store_.write_nodes(pointers(nodes_with_a_bad_one), some_operation, 8));
    EXPECT_THAT(errors_, ElementsAre(some_operation));
    EXPECT_EQ(nodes().size(), 3);
    string_map values;
    // A write without nodes is valid and stores just the root version.
    EXPECT_TRUE(store_.write_nodes({}, some_operation, 7) && store_.read_config(values));
    EXPECT_EQ(values["root_version"], "7");
}

// Earlier versions had other path keys, and stored no known version.
TEST_F(filecache, renews_the_keys_of_an_earlier_version_in_one_transaction) {
    // Reads the config afresh at each call and returns the recorded version first, then the known
    // one.
    const auto versions = [&] {
        string_map values;
        EXPECT_TRUE(store_.read_config(values));
        const root_versions found = FileCacheSqlite::versions_in(values);
        return std::pair(found.recorded, found.known);
    };
    const std::string show = "SELECT path_hash FROM file_journal ORDER BY id; SELECT * FROM config";
    create_store();
    // Puts the file into the old form, with row ids for keys and a root version alone. The trigger
    // then stops the renewal at "/2", after other rows may have been changed.
    ASSERT_EQ(
        run_sqlite3(file_,
                    "UPDATE file_journal SET path_hash = id; DELETE FROM config; "
                    "INSERT INTO config VALUES ('root_version', '7'); "
                    "CREATE TRIGGER t BEFORE UPDATE ON file_journal WHEN old.server_path = '/2' BEGIN SELECT "
                    "RAISE(ABORT, 'no'); END"),
        "");
    ASSERT_TRUE(store_.open());
    // Without a stored known version, the root version of 7 counts as known only and the recorded
    // one as 0.
    EXPECT_EQ(versions(), std::pair(0, 7));
    // The keys are renewed by the first write, even one without nodes. As that fails here, the
    // file must still show the keys 1, 2 and 3 and the single config row.
    EXPECT_FALSE(write({}));
    ASSERT_TRUE(store_.close());
    EXPECT_EQ(run_sqlite3(file_, show + "; DROP TRIGGER t"), "1\n2\n3\nroot_version|7\n");

    std::string renewed;
    for (const file_node& node : numbered_nodes(0, 3)) renewed += hex_encode(node.key.bytes()) + '\n';
    ASSERT_TRUE(store_.open());
    EXPECT_EQ(versions(), std::pair(0, 7));
    // With the trigger gone the same write succeeds. It renews the keys and stores the pair 0 and
    // 7, so the next open finds the same versions.
    ASSERT_TRUE(write({}) && store_.close());
    EXPECT_EQ(run_sqlite3(file_, show), renewed + "root_version|0\nknown_version|7\n");

    // An earlier version was started again, and has recorded one of these paths anew.
    run_sqlite3(file_,
                "UPDATE config SET value = 8 WHERE key = 'root_version'; "
                "INSERT INTO file_journal (server_path, path_hash, local_dir) VALUES ('/0', 'old', 1)");
    ASSERT_TRUE(store_.open());
    // A root version of 8 beside a known version of 7 shows that someone else has written the
    // file. The recorded version counts as 0 again, and 8 becomes the known one.
    EXPECT_EQ(versions(), std::pair(0, 8));
    ASSERT_TRUE(write({}));
    const auto read = nodes();
    // The old and the new row of "/0" get the same key, and only one can stay. It is the one added
    // last, so "/0" now comes at the end and is a folder.
    ASSERT_EQ(read.size(), 3);
    EXPECT_EQ(read.back().path, u"/0");
    EXPECT_EQ(read.back().local.dir, dir_flag::directory);
    EXPECT_TRUE(store_.write_nodes({}, some_operation, 9));
    EXPECT_EQ(versions(), std::pair(9, 9));
}

TEST_F(filecache, fails_when_any_statement_fails) {
    create_store();
    // The renamed column breaks the statements on config and the trigger breaks deletion, while
    // reading the journal still works, so the last check can show that no row was lost.
    ASSERT_EQ(
        run_sqlite3(file_,
                    "ALTER TABLE config RENAME value TO other; "
                    "CREATE TRIGGER t BEFORE DELETE ON file_journal BEGIN SELECT RAISE(ABORT, 'no'); END"),
        "");
    ASSERT_TRUE(store_.open());
    EXPECT_FALSE(store_.write_nodes({}, some_operation, 7));
    EXPECT_FALSE(store_.set_config("root_version", "1"));
    EXPECT_FALSE(store_.clear_journal());
    EXPECT_THAT(errors_, ElementsAre(some_operation, code::set_config, code::cache_clear));
    EXPECT_EQ(nodes().size(), 3);
}

TEST_F(filecache, stores_nothing_of_a_batch_that_fills_the_disk_and_goes_on_later) {
    const small_volume volume("tmpfs", 1 << 20);
    if (!volume) GTEST_SKIP() << "mounting is not allowed here";
    const fs::path filler = volume.native() / "filler";
    // Asks for as many bytes as the whole volume has, and so takes up whatever room is left.
    const auto fill = [&] { std::ofstream(filler) << std::string(1 << 20, 'x'); };
    use(volume.path("filecache.db"));
    fill();
    // A new store cannot be made on a full volume. This failure leaves the first code in errors_,
    // which the comparison below accepts whatever it is.
    EXPECT_FALSE(store_.open());
    fs::remove(filler);
    create_store();

    fill();
    ASSERT_TRUE(store_.open());
    const auto many = numbered_nodes(3, 500);
    EXPECT_FALSE(write(many));
    fs::resize_file(filler,
                    fs::file_size(filler) - 40'000); // room for SQLite's journal: now the commit fails
    EXPECT_FALSE(write(many));
    EXPECT_EQ(nodes().size(), 3);
    EXPECT_THAT(errors_, ElementsAre(testing::_, some_operation, some_operation));

    fs::remove(filler);
    // The store was not closed after the two failures, so this shows that it can go on once there
    // is room. The 3 old rows and 500 new ones make the 503 that sqlite3 counts.
    EXPECT_TRUE(write(many));
    EXPECT_TRUE(store_.close());
    EXPECT_EQ(run_sqlite3(volume.native() / "filecache.db",
                          "PRAGMA integrity_check; SELECT count(*) FROM file_journal"),
              "ok\n503\n");
    // A full disk must not pass for damage, or a good file would be set aside.
    EXPECT_EQ(damage_reports_, 0);
}

TEST_F(filecache, reports_damage_once_an_operation_and_sets_the_file_aside_at_the_close) {
    create_store();
    damage_table(file_, "file_journal");
    ASSERT_TRUE(store_.open());
    std::vector<file_node> read;
    std::int64_t last_id = 0;
    EXPECT_FALSE(store_.read_journal(read, last_id, -1));
    EXPECT_FALSE(write(numbered_nodes(3, 2)));
    // The read and the write each report once. Damage goes to on_store_damaged alone and adds no
    // error code.
    EXPECT_EQ(damage_reports_, 2);
    EXPECT_THAT(errors_, IsEmpty());

    // The damaged file keeps its name until the close and then gets the ending ".bad", so that the
    // next open can start a new store beside it.
    EXPECT_TRUE(store_.close());
    EXPECT_THAT(names_on_disk(folder_.native()), ElementsAre("filecache.db.bad"));
    EXPECT_TRUE(store_.open() && store_.close());
    EXPECT_THAT(names_on_disk(folder_.native()), UnorderedElementsAre("filecache.db", "filecache.db.bad"));
}

TEST_F(filecache, leaves_a_file_of_another_version_alone) {
    create_store();
    // The store's own user_version is 1, so these are one below and one above. Even clear_all must
    // refuse, and the content is compared to show that neither call wrote anything.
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
    // The second store has no owner to report to. Its failure to open is seen from the return
    // value alone.
    second.set_path(file_path::from_utf8(folder_.path("filecache.db")), nullptr);
    EXPECT_FALSE(second.open());
    // Nothing has been written since the open, so the lock must come from the open itself.
    EXPECT_THAT(run_sqlite3(file_, "SELECT * FROM config"), testing::HasSubstr("locked"));
    // The holder of the lock can still empty the store and delete its files, which leaves the
    // folder bare.
    EXPECT_TRUE(store_.clear_all());
    EXPECT_THAT(nodes(), IsEmpty());
    EXPECT_TRUE(store_.remove_files());
    EXPECT_THAT(names_on_disk(folder_.native()), IsEmpty());
}

} // namespace
} // namespace halvesta
