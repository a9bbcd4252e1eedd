/*
 * Drives a sync_state over a database on disk and checks that a path's record, its icon and its
 * stored row change together as local changes, hash results, commits and service news come in. The
 * helpers play the rest of the engine: change and remove report what the disk shows, hash delivers
 * a content id, and accept carries out the commit of a waiting change. Hash results and commits
 * name the change they belong to by its action_id, so a test can hold one back and deliver it
 * late. The tests read memory through find and local, and what a restart would see through
 * stored_nodes.
 */
#include "sync_engine/state/tree/sync_state.h"

#include "framework/loaded_frame.h"
#include "support/scratch_folder.h"
#include "sync_engine/session/handlers/stat_counters.h"
#include "sync_engine/state/stores/store_files.h"

#include <gmock/gmock.h>

using testing::ElementsAre;
using testing::IsEmpty;

namespace halvesta {
namespace {

const std::string content(20, 'c');

class sync_state_test : public testing::Test, protected icon_listener {
protected:
    // The body runs after the members are built, so state_ is constructed on a database that is
    // not open yet.
    sync_state_test() { open_account(); }

    const file_node* find(std::u16string_view path) const { return state_.tree().find(make_path_key(path)); }
    // The path must be in the tree, because the result of find is dereferenced unchecked. Use find
    // where a path may be absent.
    const local_record& local(std::u16string_view path) const { return find(path)->local; }

    void change(const std::u16string& path, std::int64_t size, dir_flag dir = dir_flag::file) {
        // The time goes up with each call, so two changes of the same size still differ: the first
        // gets 1, the second 2. The birth time stays at birth_ until a test sets another.
        const local_entry entry{path, dir, size, ++time_, birth_};
        EXPECT_TRUE(state_.store_local_changes({&entry, 1}));
    }
    void remove(std::u16string_view path) {
        const path_key key = make_path_key(path);
        EXPECT_TRUE(state_.store_local_removals({&key, 1}));
    }
    void hash(std::u16string_view path, const std::string& gcid = content) {
        // Takes the action_id of the latest change, so the result counts. A late result has to be
        // built by hand with an older id.
        const hash_entry entry{make_path_key(path), local(path).action_id, gcid, {}};
        EXPECT_TRUE(state_.store_hash_results({&entry, 1}));
    }
    // Returns the waiting change as the service would carry it out.
    accepted_change accepted(std::u16string_view path) const {
        const local_record& now = local(path);
        return {make_path_key(path), now.action_id, {now.gcid, now.dir}};
    }
    void accept(const accepted_change& change) {
        // The first accept passes root version 1, the second 2. The version must be in the
        // database once the call returns.
        EXPECT_TRUE(state_.store_local_actions({&change, 1}, ++version_));
        EXPECT_EQ(database_.get_root_version(), version_);
    }
    // Makes a synced file of this content.
    void add_synced(const std::u16string& path) {
        // The order matters: accepted reads the gcid that hash has just stored.
        change(path, 5);
        hash(path);
        accept(accepted(path));
    }
    // Returns what the next start would load.
    std::vector<file_node> stored_nodes() {
        std::vector<file_node> nodes;
        std::int64_t last_id = 0;
        // Reads the database and not state_, so rows that are still owed do not show. The last id
        // is filled in but not used.
        EXPECT_TRUE(database_.read_journal(nodes, last_id, -1));
        return nodes;
    }
    std::vector<std::u16string> stored_paths() {
        std::vector<std::u16string> paths;
        for (const file_node& node : stored_nodes()) paths.push_back(node.path);
        return paths;
    }
    // Opens the same folder each time, so a test can close the database, call this again and find
    // the earlier rows.
    void open_account() { EXPECT_TRUE(database_.open(file_path::from_utf8(folder_.path("")))); }

    std::map<std::u16string, file_state> icons_;
    time_value birth_ = 2; // of the files

private:
    void set_states(std::vector<path_state> states) override {
        for (auto& [path, state] : states) icons_[path] = state;
    }
    void remove_states(std::vector<std::u16string> paths) override {
        for (const auto& path : paths) icons_.erase(path);
    }

    const scratch_folder folder_;
    const framework::played_frame frame_;
    std::int32_t version_ = 0;
    time_value time_ = 0;

protected:
    // Members are destroyed in reverse order. The database and icons_ must come before state_,
    // which still writes the rows it owes when it ends.
    SyncDatabase database_;
    sync_state state_{database_, *this};
};

TEST_F(sync_state_test, follows_a_file_from_its_creation_to_its_removal) {
    change(u"/docs/a.txt", 5);
    EXPECT_EQ(local(u"/docs/a.txt").details, pending_details());
    EXPECT_EQ(icons_[u"/docs/a.txt"], file_state::syncing);
    hash(u"/docs/a.txt");
    accept(accepted(u"/docs/a.txt"));
    EXPECT_EQ(local(u"/docs/a.txt").state, local_state::synced);
    EXPECT_EQ(icons_[u"/docs/a.txt"], file_state::synced);
    EXPECT_THAT(stored_paths(), ElementsAre(u"/docs/a.txt"));

    remove(u"/docs/a.txt");
    // The details tell what the service held before the removal, not what the disk shows now.
    EXPECT_EQ(local(u"/docs/a.txt").details, (pending_details{content, dir_flag::file}));
    accept(accepted(u"/docs/a.txt"));
    EXPECT_EQ(state_.tree().size(), 1); // also the folder, which was there only for it
    EXPECT_THAT(stored_paths(), IsEmpty());
    // An entry would be left here if remove_states had missed a path that once got an icon.
    EXPECT_THAT(icons_, IsEmpty());
}

TEST_F(sync_state_test, remembers_what_the_service_holds_through_further_changes) {
    add_synced(u"/a");
    // The details change with a commit, not with a local change. Both the edit and the swap to a
    // folder below must leave them as they are.
    const pending_details held{content, dir_flag::file};
    change(u"/a", 6);
    EXPECT_EQ(local(u"/a").details, held);
    EXPECT_EQ(local(u"/a").gcid, "");
    remove(u"/a");
    change(u"/a", 0, dir_flag::directory);
    EXPECT_EQ(local(u"/a").details, held);
    // A folder has its content id at once, so it can be committed without a hash.
    EXPECT_EQ(local(u"/a").gcid, no_content_id);

    const accepted_change folder = accepted(u"/a");
    remove(u"/a"); // while the commit is under way
    // The commit belongs to the change before the removal, so the removal goes on waiting. Its
    // details move on to the folder, since that is what the service holds now.
    accept(folder);
    EXPECT_EQ(local(u"/a").state, local_state::removed);
    EXPECT_EQ(local(u"/a").details, (pending_details{no_content_id, dir_flag::directory}));
    EXPECT_TRUE(find(u"/a")->is_dir());
}

// What a file goes through after it was synced, and whether that was an edit.
TEST_F(sync_state_test, takes_a_file_of_another_time_for_edited_only_if_its_content_may_be_new) {
    const std::string other(20, 'o');
    // Each case starts from a synced file of 5 bytes, and `ends` is its state once the old content
    // is hashed again. After new times alone, the hash settles it as synced. After another size,
    // another content or a removal was recorded, the same content still counts as a change.
    const struct {
        const char* name;
        std::function<void()> happens;
        local_state ends;
    } cases[] = {
        {"touched", [&] { change(u"/a", 5); }, local_state::synced},
        {"touched twice", [&] { change(u"/a", 5), change(u"/a", 5); }, local_state::synced},
        {"an edit undone", [&] { change(u"/a", 6), change(u"/a", 5); }, local_state::pending},
        {"an edit of the same size undone", [&] { change(u"/a", 5), hash(u"/a", other), change(u"/a", 5); },
         local_state::pending},
        {"back after its removal", [&] { remove(u"/a"), change(u"/a", 5); }, local_state::pending},
    };
    for (const auto& each : cases) {
        SCOPED_TRACE(each.name);
        add_synced(u"/a");
        each.happens();
        EXPECT_TRUE(local(u"/a").is_pending());
        hash(u"/a");
        EXPECT_EQ(local(u"/a").state, each.ends);
        EXPECT_EQ(stored_nodes().at(0).local.state, each.ends);
        // Commits the edit, so that the next case starts with nothing waiting.
        if (local(u"/a").is_waiting()) accept(accepted(u"/a"));
    }
    change(u"/empty", 0);
    accept(accepted(u"/empty"));
    // Size 0 already proves the content, so a new time leaves the file synced without a hash.
    change(u"/empty", 0);
    EXPECT_EQ(local(u"/empty").state, local_state::synced);
}

TEST_F(sync_state_test, leaves_a_file_in_doubt_to_the_next_start) {
    add_synced(u"/a");
    change(u"/a", 5);
    // The row keeps the old time. A start that loads it sees another time on the disk and has to
    // look again, whereas a synced row with the new time would hide the doubt.
    const local_record stored = stored_nodes().at(0).local;
    EXPECT_EQ(stored.state, local_state::synced);
    EXPECT_EQ(stored.gcid, content);
    EXPECT_NE(stored.mtime, local(u"/a").mtime);
}

// A crash may leave a version installed but not recorded. Only the next start finds it, and news may come
// before its content is known.
TEST_F(sync_state_test, recognises_a_version_that_was_installed_right_before_a_crash) {
    const std::string newer(20, 'n');
    const auto announce = [&](std::int64_t size, const std::string& gcid, bool is_removed = false) {
        const server_entry entry{u"/a", is_removed, dir_flag::file, size, gcid};
        EXPECT_TRUE(state_.store_server_changes({&entry, 1}, state_.root_version()));
    };
    // What may come between finding the file and hashing it: nothing, a newer version, a removal,
    // or a newer version and another touch. The doubt must outlast each of them.
    const std::function<void()> news[] = {[] {}, [&] { announce(5, newer); },
                                          [&] { announce(-1, "", /*is_removed=*/true); },
                                          [&] { announce(5, newer), change(u"/a", 5); }};
    // The version before was empty, of another size, or of the same size as the announced one. The
    // empty one is committed without a hash.
    for (const std::int64_t size_before : {0, 4, 5}) {
        for (const auto& comes : news) {
            change(u"/a", size_before);
            if (size_before > 0) hash(u"/a", std::string(20, 'o'));
            accept(accepted(u"/a"));
            announce(5, content);
            // An installed version shows a new birth time along with the announced size. That
            // makes the change doubtful and not an edit, even where the size went from 4 to 5.
            birth_ = 3;
            change(u"/a", 5);
            EXPECT_TRUE(local(u"/a").is_in_doubt());
            comes();
            // Before any hash, the row already names the version announced first as synced,
            // whatever news came after it.
            const local_record stored = stored_nodes().at(0).local;
            EXPECT_EQ(stored.state, local_state::synced);
            EXPECT_EQ(stored.gcid, content);
            hash(u"/a");
            EXPECT_EQ(local(u"/a").state, local_state::synced);
            const path_key key = make_path_key(u"/a");
            EXPECT_TRUE(state_.store_server_removals({&key, 1}));
            birth_ = 2;
        }
    }
    const std::string older(20, 'o');
    // Two contents explain the file without an edit: the one synced before and the announced one.
    // A third must be the user's.
    for (const std::string& found : {older, content, newer}) {
        change(u"/a", 5);
        hash(u"/a", older);
        accept(accepted(u"/a"));
        announce(5, content);
        for (const std::int64_t birth : {4, 5}) { // replaced twice
            birth_ = birth;
            change(u"/a", 5);
        }
        hash(u"/a", found);
        const bool is_edit = found == newer;
        EXPECT_EQ(local(u"/a").state, is_edit ? local_state::pending : local_state::synced);
        EXPECT_EQ(local(u"/a").gcid, found);
    }
    // For an empty version the size alone decides, so no hash is needed.
    announce(0, no_content_id);
    change(u"/a", 0);
    EXPECT_EQ(local(u"/a").state, local_state::synced);
}

TEST_F(sync_state_test, writes_what_it_could_not_write_before_the_next_root_version) {
    add_synced(u"/gone");
    remove(u"/gone");
    const accepted_change removal = accepted(u"/gone");
    std::vector<local_entry> many;
    for (int i = 0; i < 2500; ++i)
        many.push_back({u"/many/" + platform::to_utf16(std::to_string(i)), dir_flag::file, 5, 1, 2});
    const std::int32_t version = state_.root_version();

    database_.close();
    // With the database closed, the calls return false, but the tree in memory moves on: "/gone"
    // has left it, while its row is still stored.
    EXPECT_FALSE(state_.store_local_actions({&removal, 1}, version + 1));
    EXPECT_FALSE(state_.store_local_changes(many));
    EXPECT_FALSE(state_.write_owed_rows());
    EXPECT_EQ(find(u"/gone"), nullptr);
    open_account();
    // The stored version must not run ahead of the rows. Otherwise a restart would take the old
    // rows for complete at the new version.
    EXPECT_EQ(state_.root_version(), version);
    EXPECT_THAT(stored_paths(), ElementsAre(u"/gone"));
    // Even empty news writes the owed rows along with the version: the row of "/gone" goes and the
    // 2500 new ones come.
    EXPECT_TRUE(state_.store_server_changes({}, version + 1));
    EXPECT_EQ(stored_paths().size(), many.size());
}

TEST_F(sync_state_test, writes_what_it_could_not_write_when_it_ends) {
    // The order of the rounds matters. The first forgets its owed row, and the second finds the
    // database still empty before its own state ends and writes "/a".
    for (const bool is_forgotten : {true, false}) {
        sync_state other(database_, *this);
        const local_entry entry{u"/a", dir_flag::file, 5, 1, 2};
        database_.close();
        EXPECT_FALSE(other.store_local_changes({&entry, 1}));
        open_account();
        if (is_forgotten) other.clear();
        EXPECT_THAT(stored_paths(), IsEmpty());
    }
    EXPECT_THAT(stored_paths(), ElementsAre(u"/a"));
}

TEST_F(sync_state_test, keeps_a_removed_folder_as_long_as_anything_in_it_waits) {
    change(u"/d", 0, dir_flag::directory);
    accept(accepted(u"/d"));
    add_synced(u"/d/a");
    // The subtree leaves out the folder itself.
    EXPECT_THAT(state_.tree().collect_subtree(*find(u"/d")), ElementsAre(make_path_key(u"/d/a")));
    remove(u"/d/a");
    remove(u"/d");
    const accepted_change file = accepted(u"/d/a");
    // The folder's commit comes before the file's. Its row goes, but its node stays as the parent
    // of "/d/a" until that is committed too.
    accept(accepted(u"/d"));
    EXPECT_EQ(local(u"/d").state, local_state::none);
    EXPECT_THAT(stored_paths(), ElementsAre(u"/d/a"));
    accept(file);
    EXPECT_EQ(state_.tree().size(), 1);
}

TEST_F(sync_state_test, ignores_results_of_a_change_that_is_no_longer_the_last) {
    change(u"/a", 5);
    const std::string first = local(u"/a").action_id;
    const hash_entry late{make_path_key(u"/a"), first, content, {}};
    change(u"/a", 6);
    // True says that nothing failed to be written, not that the result was used.
    EXPECT_TRUE(state_.store_hash_results({&late, 1}));
    EXPECT_EQ(local(u"/a").gcid, "");
    EXPECT_FALSE(state_.mark_node_error(make_path_key(u"/a"), first));
    EXPECT_TRUE(state_.mark_node_error(make_path_key(u"/a"), local(u"/a").action_id));
    EXPECT_EQ(icons_[u"/a"], file_state::failed);
    state_.clear_node_error(make_path_key(u"/a"));
    EXPECT_EQ(icons_[u"/a"], file_state::syncing);

    remove(u"/a");
    // After the removal, even the current action_id gets no error mark.
    EXPECT_FALSE(state_.mark_node_error(make_path_key(u"/a"), local(u"/a").action_id));
    remove(u"/a"); // changes nothing
    remove(u"/unknown");
    EXPECT_EQ(find(u"/unknown"), nullptr);
}

TEST_F(sync_state_test, counts_results_for_unknown_paths) {
    // The counters are shared by all tests, so they are emptied first.
    event_counters.clear();
    const path_key unknown = make_path_key(u"/unknown");
    const hash_entry hashed{unknown, "", content, {}};
    EXPECT_TRUE(state_.store_hash_results({&hashed, 1}));
    EXPECT_FALSE(state_.mark_node_error(unknown, ""));
    EXPECT_THAT(event_counters, ElementsAre(testing::Pair("30402", 2)));
}

TEST_F(sync_state_test, loads_what_was_stored_and_names_what_still_waits) {
    const std::vector<file_node> stored = numbered_nodes(0, 2);
    std::vector<file_node> nodes = stored;
    nodes[0].local = {.state = local_state::synced, .dir = dir_flag::file, .gcid = content};
    // The damaged paths lack the leading slash or have an empty name in them. Each carries the
    // waiting record, so one that was taken in would show up in the result of load.
    for (const char16_t* const damaged : {u"no path", u"/", u"//", u"/0/", u"/0//1"})
        nodes.push_back({.path = damaged, .local = stored[1].local});
    EXPECT_THAT(state_.load(nodes), ElementsAre(stored[1].key));
    EXPECT_EQ(state_.tree().size(), 3);
    state_.clear();
    // The size counts one node that is there even in an empty tree, so two loaded nodes make 3.
    EXPECT_EQ(state_.tree().size(), 1);
}

} // namespace
} // namespace halvesta
