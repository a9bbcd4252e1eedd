/*
 * Drives a change_classifier over a real folder and a sync_state, and checks which nodes it hands
 * over as changed and in which order. The add_node methods put what the engine knows into the
 * state, put makes what is on the disk, and classify feeds in records and collects the answers
 * slice by slice. A table of rules covers single records, one test for each row; the other tests
 * cover large trees, a path that changes between two looks, and a root that is away.
 */
#include "sync_engine/state/changes/change_classifier.h"

#include "sync_engine/state/changes/unwatched_folder.h"

#include <fstream>
#include <gmock/gmock.h>

using testing::ElementsAre;
using testing::IsEmpty;

namespace halvesta {
namespace {

enum class known { unknown, synced_file, pending_file, removed_file, synced_folder };
enum class on_disk { nothing, same_file, its_copy, other_file, folder, link }; // a copy has its size and time
enum class record { notice, written, scan, scan_of_renamed };

struct rule {
    known before;
    on_disk found;
    record how;
    std::vector<std::string> changes; // added or changed (+) and removed (-), in their order
};

// The kind of record decides where the disk agrees with the node: a synced file yields nothing
// after a notice or a scan but "+/p" once it was written, and a pending file yields "+/p" after a
// notice but nothing after a scan. When a folder goes or becomes a file, its child is removed
// before the folder's own change. A link yields nothing, whatever was known before.
const rule rules[] = {
    {known::unknown, on_disk::nothing, record::notice, {}},
    {known::unknown, on_disk::same_file, record::scan, {"+/p"}},
    {known::unknown, on_disk::folder, record::notice, {"+/p"}},
    {known::unknown, on_disk::link, record::notice, {}},

    {known::synced_file, on_disk::nothing, record::notice, {"-/p"}},
    {known::synced_file, on_disk::nothing, record::written, {"-/p"}},
    {known::synced_file, on_disk::same_file, record::notice, {}},
    {known::synced_file, on_disk::same_file, record::scan, {}},
    {known::synced_file, on_disk::same_file, record::written, {"+/p"}},
    {known::synced_file, on_disk::its_copy, record::scan, {"+/p"}},
    {known::synced_file, on_disk::its_copy, record::notice, {"+/p"}},
    {known::synced_file, on_disk::same_file, record::scan_of_renamed, {"+/p"}},
    {known::synced_file, on_disk::other_file, record::notice, {"+/p"}},
    {known::synced_file, on_disk::folder, record::notice, {"+/p"}},
    {known::synced_file, on_disk::link, record::scan, {}},

    {known::pending_file, on_disk::nothing, record::scan, {"-/p"}},
    {known::pending_file, on_disk::same_file, record::scan, {}},
    {known::pending_file, on_disk::same_file, record::notice, {"+/p"}},
    {known::pending_file, on_disk::same_file, record::scan_of_renamed, {"+/p"}},
    {known::pending_file, on_disk::other_file, record::scan, {"+/p"}},

    {known::removed_file, on_disk::nothing, record::notice, {}},
    {known::removed_file, on_disk::same_file, record::scan, {"+/p"}},

    {known::synced_folder, on_disk::nothing, record::scan, {"-/p/c", "-/p"}},
    {known::synced_folder, on_disk::same_file, record::notice, {"-/p/c", "+/p"}},
    {known::synced_folder, on_disk::folder, record::notice, {}},
    {known::synced_folder, on_disk::folder, record::written, {}},
    {known::synced_folder, on_disk::link, record::notice, {}},
};

class classified_changes : public testing::Test {
protected:
    // The three kinds of file are the same on the disk, 4 bytes of text. What makes one a copy or
    // another file is the node that follow_the_disk adds for it.
    void put(on_disk what) const {
        const auto path = folder_.native() / "p";
        switch (what) {
        case on_disk::nothing: return;
        case on_disk::same_file:
        case on_disk::its_copy:
        case on_disk::other_file: std::ofstream(path) << "text"; return;
        case on_disk::folder: std::filesystem::create_directory(path); return;
        case on_disk::link: std::filesystem::create_symlink("/etc", path); return;
        }
    }
    // Takes the same way as a real change: it is stored as a local change first, which leaves it
    // pending, and becomes synced only when its action is accepted. The action id must be read
    // after the first step, which gives it. The size of 4 is that of the text written by put.
    void add_node(const std::u16string& path, dir_flag dir, bool is_synced, time_value mtime = 0,
                  time_value ctime = 0) {
        const local_entry entry{path, dir, dir == dir_flag::file ? 4 : 0, mtime, ctime};
        EXPECT_TRUE(state_.store_local_changes({&entry, 1}));
        const path_key key = make_path_key(path);
        const accepted_change accepted{key, state_.tree().find(key)->local.action_id, {}};
        if (is_synced) {
            EXPECT_TRUE(state_.store_local_actions({&accepted, 1}, 1));
        }
    }
    void add_node(known what, time_value mtime, time_value ctime = 0) {
        const bool is_folder = what == known::synced_folder;
        if (what == known::unknown) return;
        add_node(u"/p", is_folder ? dir_flag::directory : dir_flag::file, what != known::pending_file, mtime,
                 ctime);
        if (is_folder) add_node(u"/p/c", dir_flag::file, true);
        const path_key key = make_path_key(u"/p");
        // A removed file is first stored as synced and then removed, so its node stays in the tree
        // with that state.
        if (what == known::removed_file) {
            EXPECT_TRUE(state_.store_local_removals({&key, 1}));
        }
    }

    // Classifies all records and returns the changes in the order in which they are handed over.
    std::vector<std::string> classify(std::vector<change_record> records) {
        classifier_.add(std::move(records));
        std::vector<std::string> changes;
        // Call this only while the root is known. A slice that finds the root missing keeps its
        // records, so the count would not reach zero and the loop would not end.
        while (classifier_.pending_count() > 0) {
            const auto found = classifier_.classify_slice();
            for (const path_key& key : found.changed) {
                // Removed nodes can still be found in the tree, so the sign comes from their state
                // and not from a failed search.
                const file_node& node = *state_.tree().find(key);
                changes.push_back((was_present(node) ? "+" : "-") + platform::to_utf8(node.path));
            }
        }
        return changes;
    }

    unwatched_folder folder_;
    sync_state& state_ = folder_.state();
    // Called through a lambda, so that a test can replace it after the classifier was built, even
    // with a function that changes the disk.
    std::function<bool()> is_root_known_ = [] { return true; };
    std::vector<path_key> overtaken_;
    // Declared last because it uses the folder and the state, and its callbacks reach the members
    // above.
    change_classifier classifier_{folder_.folder(), state_, [this] { return is_root_known_(); },
                                  [this](const auto& keys) { overtaken_ = keys; }};
};

struct ruled_changes : classified_changes, testing::WithParamInterface<rule> {};

TEST_P(ruled_changes, follow_the_disk) {
    const rule& rule = GetParam();
    put(rule.found);
    file_util::file_info info;
    // The times are read from the disk before the node is added, so that the node agrees with the
    // file. For another file they are not read.
    if (rule.found == on_disk::same_file || rule.found == on_disk::its_copy) {
        EXPECT_TRUE(file_util::get_file_info(folder_.folder().make_local_path(u"/p"), info));
    }
    // Compares the old value with 0 and then lowers it by one, so the node has the size and the
    // last change of the file but another birth time, like a file that was replaced by its copy.
    if (rule.found == on_disk::its_copy && info.birth_time-- == 0)
        GTEST_SKIP() << "the file system tells no birth time";
    add_node(rule.before, info.last_modified, info.birth_time);
    const change_record seen{.path = u"/p",
                             .is_written = rule.how == record::written || rule.how == record::scan_of_renamed,
                             .is_scanned = rule.how == record::scan || rule.how == record::scan_of_renamed};
    EXPECT_EQ(classify({seen}), rule.changes);
    // One key is expected if a pending change is replaced by a newer one, a removal included, and
    // none otherwise.
    EXPECT_EQ(overtaken_.size(), rule.before == known::pending_file && !rule.changes.empty());
}

INSTANTIATE_TEST_SUITE_P(rules, ruled_changes, testing::ValuesIn(rules));

TEST_F(classified_changes, remove_a_large_tree_in_slices) {
    add_node(u"/p", dir_flag::directory, true);
    for (int i = 0; i < 1200; ++i)
        add_node(u"/p/" + platform::to_utf16(std::to_string(i)), dir_flag::file, true);
    classifier_.add({{.path = u"/p"}});
    // There are 1201 removals, 1200 files and the folder. At most 500 in the first slice leave at
    // least 701 for the others, hence the bound of 700 below.
    EXPECT_LE(classifier_.classify_slice().changed.size(), 500);
    const std::vector<std::string> changes = classify({});
    EXPECT_GT(changes.size(), 700);
    EXPECT_EQ(changes.back(), "-/p");
    EXPECT_EQ(state_.tree().find(make_path_key(u"/p/0"))->local.state, local_state::removed);
}

// What happens between the first look and the removal.
TEST_F(classified_changes, believe_in_a_removal_only_when_it_is_confirmed) {
    add_node(u"/p", dir_flag::directory, true);
    add_node(u"/p/c", dir_flag::file, true);
    put(on_disk::folder);
    const auto path = folder_.native() / "p";
    // The folder is empty, so the first look finds no "/p/c" and the classifier asks for the root.
    // At that moment the folder becomes a link, and the second look must no longer report a
    // removal, since what is below a link is left out. A repeated call does no harm, as remove
    // takes away a link as well as an empty folder.
    is_root_known_ = [&] {
        std::filesystem::remove(path);
        put(on_disk::link);
        return true;
    };
    EXPECT_THAT(classify({{.path = u"/p/c"}}), IsEmpty());
    is_root_known_ = [] { return true; };
    EXPECT_THAT(classify({{.path = u"/p/c"}}), IsEmpty());
    // Takes away the link itself and not the folder it points to. With a real folder in its place,
    // both looks agree that the file is gone.
    std::filesystem::remove(path);
    put(on_disk::folder);
    EXPECT_THAT(classify({{.path = u"/p/c"}}), ElementsAre("-/p/c"));
}

// A scan would not send the file again, since its change still waits.
TEST_F(classified_changes, wait_while_the_root_is_missing) {
    put(on_disk::same_file);
    file_util::file_info info;
    EXPECT_TRUE(file_util::get_file_info(folder_.folder().make_local_path(u"/p"), info));
    add_node(known::pending_file, info.last_modified);
    const auto away = folder_.native().parent_path() / "away";
    // The root is first gone altogether and then replaced by an empty folder, where the file would
    // look removed.
    for (const bool is_made_anew : {false, true}) {
        std::filesystem::rename(folder_.native(), away);
        if (is_made_anew) std::filesystem::create_directory(folder_.native());
        is_root_known_ = [] { return false; };
        classifier_.add({{.path = u"/p"}});
        EXPECT_TRUE(classifier_.classify_slice().is_root_missing);
        // Deletes the empty folder of the second round; in the first there is nothing at this
        // path, and remove just returns false.
        std::filesystem::remove(folder_.native());
        std::filesystem::rename(away, folder_.native());
        is_root_known_ = [] { return true; };
        // The record has outlasted the slice without a root: no new one is added, and the file is
        // still sent.
        EXPECT_THAT(classify({}), ElementsAre("+/p"));
    }
}

} // namespace
} // namespace halvesta
