#include "support/enforced_permissions.h"
#include "support/small_volume.h"
#include "sync_engine/state/changes/watched_folder.h"

#include <gmock/gmock.h>

using testing::Contains;
using testing::ElementsAre;
using testing::ElementsAreArray;
using testing::EndsWith;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::StartsWith;
using testing::UnorderedElementsAre;

namespace halvesta {
namespace {

// What a user does in the folder, in shell commands, and what the service then has to learn. The folder holds
// the files a, b, d/x, d/e/y and z, and the empty folder f; all are synced.
struct story {
    const char* name;
    const char* commands;
    std::vector<std::string> changes;
};
std::ostream& operator<<(std::ostream& out, const story& played) {
    return out << played.name;
}

const story stories[] = {
    {"nothing", "true", {}},
    {"times_alone", "chmod 600 a; touch -a b; touch d f", {}},
    {"new_file", "echo new > n", {"+/n"}},
    {"edit", "echo more >> a", {"+/a"}},
    {"removal", "rm a d/x", {"-/a", "-/d/x"}},
    {"new_tree", "mkdir -p n/m; echo 1 > n/m/1; echo 2 > n/2", {"+/n", "+/n/2", "+/n/m", "+/n/m/1"}},
    {"save_by_rename", "echo longer > t; mv t a", {"+/a"}},
    {"save_with_backup", "mv a a~; echo longer > a; rm a~", {"+/a"}},
    {"renamed_and_removed", "mv a n; rm n", {"-/a"}},
    {"renamed_in_a_chain", "mv a n; mv b a; mv n b; echo more >> a; echo more >> b", {"+/a", "+/b"}},
    {"folder_renamed_twice",
     "mv d n; mv n m",
     {"+/m", "+/m/e", "+/m/e/y", "+/m/x", "-/d", "-/d/e", "-/d/e/y", "-/d/x"}},
    {"folder_replaced_by_file", "rm -r d; echo file > d", {"+/d", "-/d/e", "-/d/e/y", "-/d/x"}},
    {"file_replaced_by_folder", "rm a; mkdir a; echo 1 > a/1", {"+/a", "+/a/1"}},
    {"tree_moved_out", "mv d ../out", {"-/d", "-/d/e", "-/d/e/y", "-/d/x"}},
    {"tree_moved_in", "mkdir ../in; echo 1 > ../in/1; mv ../in n", {"+/n", "+/n/1"}},
    {"another_case", "mv a A; mv d D; echo more >> D/x", {"+/d/x"}},
    {"hidden_folders", "mkdir A D; echo 1 > A/1; echo 1 > D/1; echo 1 > D/x", {}},
    {"hidden_folders_that_appear",
     "mkdir A D; echo 1 > A/1; echo 1 > D/1; sleep 0.2; rm -r a d",
     {"+/a", "+/a/1", "+/d/1", "-/d/e", "-/d/e/y", "-/d/x"}},
    {"everything_removed",
     "rm -r a b d f z .norvek.cache",
     {"-/a", "-/b", "-/d", "-/d/e", "-/d/e/y", "-/d/x", "-/f", "-/z"}},
    {"ignored_names", "echo 1 > Thumbs.db; mkdir .norvek.cache/m; echo 1 > '~$a'; mv a '~a.tmp'", {"-/a"}},
};

struct synced_folder : watched_folder {
    template <class... Settings>
    explicit synced_folder(const Settings&... settings) : watched_folder(settings...) {
        run_shell("mkdir -p d/e f; for name in a b d/x d/e/y z; do echo $name > $name; done");
        start();
        wait_for_scan();
        settle();
        commit();
    }
    ~synced_folder() { stop(); } // while it is whole: until then the frame thread calls it

    void run_shell(const std::string& commands) const {
        const std::string line = "cd '" + native().string() + "' && { " + commands + "; }";
        if (std::system(line.c_str()) != 0) throw std::runtime_error(commands);
    }
    std::vector<std::string> changes_after(const std::string& commands) {
        run_shell(commands);
        settle();
        return waiting();
    }
};

class local_changes : public testing::TestWithParam<story> {
protected:
    synced_folder folder;
};

TEST_P(local_changes, are_found_while_running) {
    EXPECT_THAT(folder.changes_after(GetParam().commands), ElementsAreArray(GetParam().changes));
}

TEST_P(local_changes, are_found_after_a_start) {
    folder.stop();
    folder.run_shell(GetParam().commands);
    folder.start();
    folder.wait_for_scan();
    EXPECT_THAT(folder.waiting(), ElementsAreArray(GetParam().changes));

    folder.stop(); // before anything is committed
    folder.start();
    folder.wait_for_scan();
    EXPECT_THAT(folder.waiting(), ElementsAreArray(GetParam().changes));
    folder.commit();
    folder.stop();
    folder.start();
    folder.wait_for_scan();
    EXPECT_THAT(folder.waiting(), IsEmpty());
}

INSTANTIATE_TEST_SUITE_P(stories, local_changes, testing::ValuesIn(stories),
                         [](const auto& info) { return info.param.name; });

// Each lies beside a file that arrives, and none is taken for removed where it replaces something.
TEST(watched_folders, leave_out_what_is_neither_file_nor_folder) {
    synced_folder folder;
    const small_volume volume("tmpfs");
    folder.stop();
    folder.run_shell("mv d ../d; ln -s ../d d; ln -sf /etc/passwd a; rm b z; mkfifo b; echo 1 > n");
    if (volume) {
        ASSERT_EQ(mount(volume.native().c_str(), (folder.native() / "f").c_str(), "", MS_BIND, nullptr), 0);
    }
    folder.start();
    folder.wait_for_scan();
    EXPECT_THAT(folder.waiting(), ElementsAre("+/n", "-/z"));
    EXPECT_THAT(folder.take_texts(), ElementsAre(EndsWith("/root/a")));

    const std::string on_volume = volume ? "echo 2 > f/2; " : "";
    EXPECT_THAT(folder.changes_after(on_volume + "ln -s nowhere l; mkfifo p; echo 2 > d/x; echo 1 > m"),
                ElementsAre("+/m", "+/n", "-/z"));
    EXPECT_THAT(folder.take_texts(), Contains(HasSubstr("link, a special file")));
    umount((folder.native() / "f").c_str());
}

// Such a volume finds a file by its old name, too.
TEST(watched_folders, take_a_new_capital_letter_for_a_new_name_where_case_is_ignored) {
    const small_volume stick("exfat");
    if (!stick) GTEST_SKIP() << "needs root, exfat-fuse and exfatprogs";
    std::filesystem::create_directory(stick.native() / "root");
    synced_folder folder(stick.path("root"));
    folder.changes_after("mkdir ä; echo 1 > ä/1; echo ü > übung");
    folder.commit();
    EXPECT_THAT(folder.changes_after("mv -T ä Ä; mv übung Übung; mv a A"),
                ElementsAre("+/Ä", "+/Ä/1", "+/Übung", "-/ä", "-/ä/1", "-/übung"));
}

// There a folder reports what happens in it only by the name that the user sees.
TEST(watched_folders, are_watched_by_their_present_name_where_case_is_ignored) {
    const small_volume stick("exfat");
    if (!stick) GTEST_SKIP() << "needs root, exfat-fuse and exfatprogs";
    std::filesystem::create_directory(stick.native() / "root");
    synced_folder folder(stick.path("root"));
    folder.stop();
    folder.run_shell("mv -T d D");
    folder.start();
    folder.wait_for_scan();
    EXPECT_THAT(folder.changes_after("echo 1 > D/n; echo 1 > D/e/n"), ElementsAre("+/d/e/n", "+/d/n"));
}

TEST(watched_folders, leave_out_names_that_others_cannot_have) {
    synced_folder folder;
    const std::string long_name(250, 'l');
    EXPECT_THAT(folder.changes_after("mkdir 'a:b' n; touch 'a:b/1' con 'a\\b' \"$(printf 'x\\377')\" B " +
                                     long_name + "; echo 2 > n/2"),
                ElementsAre("+/n", "+/n/2"));
    folder.take_texts();
    folder.stop();
    folder.start();
    folder.wait_for_scan();
    EXPECT_THAT(folder.waiting(), ElementsAre("+/n", "+/n/2"));
    EXPECT_THAT(folder.take_texts(),
                UnorderedElementsAre(EndsWith("/root/a:b"), StartsWith("This folder holds")));
    folder.run_shell("rm B"); // b is still there
    EXPECT_THAT(folder.changes_after("rm -r 'a:b'"), ElementsAre("+/n", "+/n/2"));
}

// A file that keeps its size and time has changed if it was written, or replaced by another file.
TEST(watched_folders, see_edits_that_keep_size_and_time) {
    synced_folder folder;
    EXPECT_THAT(folder.changes_after("touch -r a ../time; echo A > a; touch -r ../time a"),
                ElementsAre("+/a"));
    folder.commit();
    EXPECT_THAT(folder.changes_after("echo B > t; touch -r a t; mv t a"), ElementsAre("+/a"));
    folder.commit();
    // Only a folder's rename brings this file.
    EXPECT_THAT(folder.changes_after("mkdir t; echo X > t/x; touch -r d/x t/x; rm -r d; mv t d"),
                Contains("+/d/x"));
    folder.commit();
    file_util::file_info info;
    EXPECT_TRUE(file_util::get_file_info(folder.folder().make_local_path(u"/a"), info));
    if (info.birth_time == 0) GTEST_SKIP() << "the file system tells no birth time";
    EXPECT_THAT(folder.changes_after("echo C > ../t; touch -r a ../t; mv ../t a"), ElementsAre("+/a"));
}

// What happens in the folder meanwhile is seen when it is back.
TEST(watched_folders, remove_nothing_while_the_root_is_missing) {
    synced_folder folder;
    folder.run_shell("mv $PWD ../away");
    folder.wait_for_text("sync folder is missing");
    folder.run([&] { EXPECT_FALSE(folder.changes().is_root_present()); });
    std::filesystem::create_directories(folder.native() / ".norvek.cache"); // made anew
    folder.run_shell("echo 1 > n; cd ../away; rm a; echo more >> b; cd ..; rm -r root; mv away root");
    folder.settle();
    EXPECT_THAT(folder.waiting(), ElementsAre("+/b", "-/a"));

    folder.take_texts();
    folder.run_shell("mv $PWD ../away");
    folder.wait_for_text("sync folder is missing"); // the user is told each time
    folder.stop();
    folder.take_texts();
    folder.start();
    folder.wait_for_text("sync folder is missing");
    std::filesystem::rename(folder.native().parent_path() / "away", folder.native());
    folder.wait_for_scan();
    EXPECT_THAT(folder.waiting(), ElementsAre("+/b", "-/a"));
}

TEST(watched_folders, name_what_stands_in_the_place_of_the_cache_folder) {
    synced_folder folder;
    for (int i = 0; i < 2; ++i) {
        folder.run_shell("rm -r .norvek.cache; echo 1 > .norvek.cache");
        folder.wait_for_text("Norvek needs this name");
        folder.run_shell("rm .norvek.cache; mkdir .norvek.cache");
        folder.run([&] { folder.changes().rescan(); }); // it is named again after it was seen to be away
        folder.take_texts();
    }
}

// Nobody sees that the volume was gone, but the notices have ended with it.
TEST(watched_folders, are_scanned_when_their_volume_was_mounted_anew) {
    const small_volume volume("ext4");
    if (!volume) GTEST_SKIP() << "mounting is not allowed here";
    std::filesystem::create_directory(volume.native() / "root");
    synced_folder folder(volume.path("root"));
    folder.run([&] {
        while (!volume.remount()) usleep(1000); // somebody may still have it open
    });
    folder.run_shell("rm a; echo more >> d/x");
    folder.wait_until([&] { return folder.is_handed_over(u"/a") && folder.is_handed_over(u"/d/x"); });
    EXPECT_THAT(folder.changes_after("echo 1 > n"), ElementsAre("+/d/x", "+/n", "-/a"));
}

TEST(watched_folders, take_a_copy_for_new_at_a_start_only) {
    synced_folder folder;
    folder.run_shell("cp -a . ../copy; rm ../copy/a; mv $PWD ../away; mv ../copy ../root");
    folder.wait_for_text("sync folder is missing");
    folder.stop();
    folder.start();
    folder.wait_for_scan();
    EXPECT_THAT(folder.waiting(), ElementsAre("+/b", "+/d", "+/d/e", "+/d/e/y", "+/d/x", "+/f", "+/z"));
    folder.run([&] { EXPECT_EQ(folder.database().get_root_version(), 0); });
}

TEST(watched_folders, are_new_when_the_journal_is_emptied_while_it_is_read) {
    synced_folder folder;
    folder.run_shell("seq 5000 | xargs touch");
    folder.settle();
    folder.commit();
    folder.stop();
    folder.start();
    usleep(15'000); // it is read in parts, each followed by a pause of 10 ms
    folder.run([&] {
        EXPECT_TRUE(folder.database().clear_journal());
        folder.changes().rescan();
        usleep(300'000); // the scan goes on with what was read
    });
    folder.wait_for_scan();
    folder.settle();
    EXPECT_EQ(folder.waiting().size(), 5000 + 8);
}

TEST(watched_folders, go_on_when_an_unreadable_folder_can_be_read_again) {
    const enforced_permissions enforced; // also for the threads that start now
    synced_folder folder;
    folder.stop();
    folder.run_shell("echo more >> d/e/y; chmod 0 d");
    folder.start();
    folder.wait_for_text("cannot be read");
    folder.wait_for_scan();
    EXPECT_THAT(folder.waiting(), IsEmpty());
    folder.run_shell("chmod 700 d");
    folder.wait_until([&] { return folder.is_handed_over(u"/d/e/y"); });
    EXPECT_THAT(folder.waiting(), ElementsAre("+/d/e/y"));
}

// Without the right to search it, its names can be listed, but nothing more.
TEST(watched_folders, name_a_folder_each_time_it_becomes_unreadable) {
    const enforced_permissions enforced;
    synced_folder folder;
    for (const std::string mode : {"0", "600"}) {
        folder.run_shell("exec 3> d/" + mode + "; chmod " + mode + " d; echo 1 >&3");
        folder.wait_for_text("cannot be read");
        folder.run_shell("chmod 700 d");
        folder.wait_until([&] { return folder.is_handed_over(u"/d/" + platform::to_utf16(mode)); });
        folder.settle();
        EXPECT_THAT(folder.waiting(), ElementsAre("+/d/" + mode));
        EXPECT_THAT(folder.take_texts(), ElementsAre(EndsWith("/root/d")));
        folder.commit();
    }
    folder.run_shell("exec 3> n; chmod 0 .; echo 1 >&3");
    folder.wait_for_text("/root");
    permissions(folder.native(), std::filesystem::perms::owner_all);
    folder.wait_until([&] { return folder.is_handed_over(u"/n"); });
}

// An upload gives a file up that has become a link, and has it looked at.
TEST(watched_folders, go_on_with_changes_that_were_hidden) {
    synced_folder folder;
    EXPECT_THAT(folder.changes_after("echo more >> d/x"), ElementsAre("+/d/x"));
    folder.run_shell("mv d ../d; ln -s ../d d");
    folder.run([&] {
        change_listener& uploads = folder;
        uploads.cancel_transfers({make_path_key(u"/d/x")});
        folder.changes().look_at(u"/d/x");
    });
    folder.wait_for_text("root/d");
    folder.run_shell("rm d; mv ../d d");
    folder.wait_until([&] { return folder.is_handed_over(u"/d/x"); });
}

// As when it was moved to another disk.
TEST(watched_folders, keep_a_folder_that_a_link_has_replaced_before_its_removal_was_handed_over) {
    synced_folder folder;
    const auto removals = ElementsAre("-/d", "-/d/e", "-/d/e/y", "-/d/x");
    EXPECT_THAT(folder.changes_after("mv d ../d"), removals);
    folder.stop();
    folder.run_shell("ln -s ../d d");
    folder.start();
    folder.wait_for_scan();
    EXPECT_THAT(folder.waiting(), IsEmpty());
    EXPECT_THAT(folder.changes_after("rm d"), removals);
}

// That may take hours. What else is saved does not wait for it, and no part of the folder goes on its own.
TEST(watched_folders, hand_over_changes_while_a_folder_is_moved_to_another_disk) {
    synced_folder folder("", 2);
    folder.changes_after(
        "mkdir -p photos/old; cd photos; seq 2000 | xargs touch; seq 2000 | (cd old; xargs touch)");
    folder.commit();
    std::jthread mover([&](const std::stop_token& stop) {
        for (int i = 1; i <= 2000 && !stop.stop_requested(); ++i, usleep(10'000))
            std::filesystem::remove(folder.native() / "photos" / (i % 2 ? "old" : "") / std::to_string(i));
    });
    folder.run_shell("echo 1 > n; mv a m");
    folder.wait_until([&] { return folder.is_handed_over(u"/n"); });
    mover = {};
    EXPECT_THAT(folder.changes_after("rm -r photos; ln -s ../photos photos"),
                ElementsAre("+/m", "+/n", "-/a"));
}

// As a camera does that always deletes its oldest picture.
TEST(watched_folders, hand_over_removals_from_a_folder_that_gets_new_files) {
    synced_folder folder;
    folder.changes_after("mkdir photos; cd photos; seq 2000 | xargs touch");
    folder.commit();
    std::jthread camera([&](const std::stop_token& stop) {
        for (int i = 1; i <= 2000 && !stop.stop_requested(); ++i) {
            std::ofstream(folder.native() / "photos" / ("new" + std::to_string(i))) << i;
            usleep(5000);
            std::filesystem::remove(folder.native() / "photos" / std::to_string(i));
            usleep(5000);
        }
    });
    folder.wait_until([&] { return folder.is_handed_over(u"/photos/1"); });
    EXPECT_TRUE(std::filesystem::exists(folder.native() / "photos" / "2000"));
}

// The last run has found a part of it. The rest is found by the scan, which does not wait for that.
TEST(watched_folders, hand_over_what_was_in_a_removed_folder_before_it) {
    synced_folder folder;
    EXPECT_THAT(folder.changes_after("rm d/x"), ElementsAre("-/d/x"));
    folder.stop();
    folder.run_shell("rm -r d");
    folder.start();
    folder.wait_for_scan();
    EXPECT_THAT(folder.waiting(), ElementsAre("-/d", "-/d/e", "-/d/e/y", "-/d/x"));
}

// Its name was synced by an earlier version. The hashing refuses it, and has it looked at.
TEST(watched_folders, leave_a_change_alone_whose_name_is_ignored_now) {
    synced_folder folder;
    folder.stop();
    const std::u16string path = u"/.fuse_hidden1";
    const file_node node{.key = make_path_key(path),
                         .path = path,
                         .local = {.state = local_state::pending,
                                   .dir = dir_flag::file,
                                   .action_id = "action",
                                   .details = pending_details()}};
    const file_node* const stored = &node;
    ASSERT_TRUE(folder.database().write_nodes({&stored, 1}, store_error_code::uncounted));
    folder.start();
    folder.wait_for_scan();
    folder.run([&] { folder.changes().look_at(path); });
    platform::sleep(20'000); // until everything was looked at again
    EXPECT_THAT(folder.waiting(), ElementsAre("+/.fuse_hidden1"));
}

// Its records never stop, so it is never quiet.
TEST(watched_folders, hand_over_changes_beside_a_busy_file) {
    synced_folder folder;
    std::jthread busy([&](const std::stop_token& stop) {
        std::ofstream log(folder.native() / "log");
        for (; !stop.stop_requested(); usleep(1000)) log << "line" << std::endl;
    });
    folder.run_shell("echo 1 > n; rm a");
    folder.wait_until([&] { return folder.is_handed_over(u"/n") && folder.is_handed_over(u"/a"); });
    busy = {};
    folder.settle();
    EXPECT_THAT(folder.waiting(), ElementsAre("+/log", "+/n", "-/a"));
}

// Runs in a process of its own, because the limit is that of a user namespace.
TEST(watched_folders, are_scanned_when_there_are_too_few_watches) {
    const auto play = [] {
        const bool is_limited = unshare(CLONE_NEWUSER) == 0 &&
                                (std::ofstream("/proc/sys/user/max_inotify_watches") << "2" << std::flush);
        if (!is_limited) std::exit(EXIT_SUCCESS); // not allowed here
        {
            synced_folder folder;
            folder.wait_for_text("cannot watch so many folders");
            folder.run_shell("rm d/x; echo more >> d/e/y; mkdir d/n; echo 1 > d/n/1");
            folder.wait_until([&] { return folder.is_handed_over(u"/d/n/1"); });
            folder.settle();
            EXPECT_THAT(folder.waiting(), ElementsAre("+/d/e/y", "+/d/n", "+/d/n/1", "-/d/x"));
        }
        std::exit(testing::Test::HasFailure() ? EXIT_FAILURE : EXIT_SUCCESS);
    };
    EXPECT_EXIT(play(), testing::ExitedWithCode(EXIT_SUCCESS), "");
}

} // namespace
} // namespace halvesta
