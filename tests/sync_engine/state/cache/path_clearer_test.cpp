/*
 * Runs a clearer on real files in a scratch folder and checks both its answer and what is left on
 * the disk. A test writes files, gets a node that matches them from synced_node, then changes the
 * node, the file or the state of the root before it calls keep_copy, move_aside or
 * remove_local_folder. The results separate content that the engine has and may take away from
 * content that only the user has, which must stay or move to a conflict name. A refusal must leave
 * no trace, so folder names and kept copies are compared as well.
 */
#include "sync_engine/state/cache/path_clearer.h"

#include "platform/settings/profile.h"
#include "plugin_support/files/folders.h"
#include "support/small_volume.h"
#include "sync_engine/base/text.h"
#include "sync_engine/state/cache/cleared_folder.h"
#include "sync_engine/state/cache/conflict_path.h"
#include "sync_engine/state/paths/path_filter.h"

#include <gmock/gmock.h>

namespace halvesta {
namespace {

namespace fs = std::filesystem;
using testing::ElementsAre;
using testing::IsEmpty;

class path_clearer_test : public testing::Test {
protected:
    // Tests that need a file outside the root write through scratch instead.
    void write(const std::string& name, std::string_view content) const {
        scratch.write("root/" + name, content);
    }

    const scratch_folder scratch;
    // Stands between scratch and in because members are initialized in the order of their
    // declaration: the root has to be on the disk before the cleared_folder is built on it.
    const bool has_root = fs::create_directory(scratch.native() / "root");
    cleared_folder in{scratch.path("root"), scratch.native() / "root"};
};

TEST_F(path_clearer_test, keeps_the_synced_version_of_a_file_and_nothing_else) {
    write("a.txt", "synced");
    fs::create_directory(in.disk / "folder");
    fs::create_symlink("a.txt", in.disk / "link");
    // Taken while the file is untouched. The cases change copies of it, so it still matches the
    // disk for the last call, which has to succeed.
    const file_node synced = in.synced_node(u"/a.txt", content_id(1));
    const auto with = [&](auto change) {
        file_node node = synced;
        change(node);
        return node;
    };
    // A node that is pending, has 7 bytes instead of 6 or a time one lower is enough for a
    // refusal, though the file itself has not changed. A link is left out both as the last part of
    // a path and as a folder on the way.
    const struct {
        const char* what;
        file_node node;
        clear_result result;
    } cases[] = {
        {"edited", with([](file_node& n) { n.local.state = local_state::pending; }), clear_result::differs},
        {"of another size", with([](file_node& n) { ++n.local.size; }), clear_result::differs},
        {"saved since", with([](file_node& n) { --n.local.mtime; }), clear_result::differs},
        {"a folder", in.synced_node(u"/folder", content_id(1)), clear_result::differs},
        {"a link", in.synced_node(u"/link", content_id(1)), clear_result::left_out},
        {"below a link", in.synced_node(u"/link/a", content_id(1)), clear_result::left_out},
        {"gone", in.synced_node(u"/b.txt", content_id(1)), clear_result::missing},
    };
    for (const auto& c : cases) EXPECT_EQ(in.clearer.keep_copy(c.node), c.result) << c.what;
    EXPECT_THAT(in.names(), ElementsAre("a.txt", "folder", "link"));
    EXPECT_THAT(in.kept(), IsEmpty());

    EXPECT_EQ(in.clearer.keep_copy(synced), clear_result::removed);
    EXPECT_THAT(in.names(), ElementsAre("folder", "link"));
    ASSERT_EQ(in.kept().size(), 1);
    EXPECT_EQ(content_on_disk(in.kept()[0]), "synced");
}

TEST_F(path_clearer_test, waits_for_a_program_that_has_the_file_open_for_writing) {
    write("a.txt", "synced");
    const file_node node = in.synced_node(u"/a.txt", content_id(1));
    // Opened for appending, so the content stays and the file still matches the node; the open
    // writer alone is the reason to wait.
    std::ofstream program(in.disk / "a.txt", std::ios::app);
    EXPECT_EQ(in.clearer.keep_copy(node), clear_result::try_later);
    program << "later" << std::flush;
    // The file now has 11 bytes where the node says 6, and this answer takes precedence over the
    // wait for the open program.
    EXPECT_EQ(in.clearer.keep_copy(node), clear_result::differs);
    program.close();
    EXPECT_EQ(content_on_disk(in.disk / "a.txt"), "syncedlater");

    // A program that only reads does not hold the file back. The node is made anew because the
    // first one describes the 6 bytes.
    const std::ifstream reader(in.disk / "a.txt");
    EXPECT_EQ(in.clearer.keep_copy(in.synced_node(u"/a.txt", content_id(2))), clear_result::removed);
}

// A program corrects the file in another folder, and moves it back right before the engine moves it away.
TEST_F(path_clearer_test, gives_back_a_corrected_file_of_the_old_size_and_time) {
    // As long as "synced", 6 bytes, so the size cannot tell the two files apart.
    scratch.write("corrected", "edited");
    usleep(20'000); // so that neither the synced file nor the move is as old
    write("a.txt", "synced");
    // With this time copied as well, only the birth time is left to show that it is another file,
    // hence the skip below where there is none.
    last_write_time(scratch.native() / "corrected", last_write_time(in.disk / "a.txt"));
    const file_node node = in.synced_node(u"/a.txt", content_id(1));
    if (node.local.ctime == 0) GTEST_SKIP() << "the file system tells no birth time";
    in.before_look = [this] {
        in.before_look = nullptr;
        fs::rename(scratch.native() / "corrected", in.disk / "a.txt");
    };
    // The edited content must not end up among the kept copies under the id of the synced version.
    // It stays in the folder, whatever its name is now.
    EXPECT_EQ(in.clearer.keep_copy(node), clear_result::moved_aside);
    EXPECT_THAT(in.kept(), IsEmpty());
    ASSERT_EQ(in.names().size(), 1);
    EXPECT_EQ(content_on_disk(in.disk / in.names()[0]), "edited");
}

// As in a container: a file of the lower layer is created anew when it is moved.
TEST(path_clearer, keeps_the_synced_version_of_a_file_in_an_overlay) {
    const small_volume volume("tmpfs");
    if (!volume) GTEST_SKIP() << "mounting is not allowed here";
    const fs::path all = volume.native(), merged = all / "merged";
    // The layers and the mount point must exist before the mount, and upperdir and workdir have to
    // be on the same file system.
    for (const char* folder : {"lower", "upper", "work", "merged"}) fs::create_directory(all / folder);
    std::ofstream(all / "lower/a.txt") << "synced";
    usleep(20'000); // so that it is not as old as its copy
    const std::string layers = "lowerdir=" + (all / "lower").string() +
                               ",upperdir=" + (all / "upper").string() +
                               ",workdir=" + (all / "work").string();
    if (mount("none", merged.c_str(), "overlay", 0, layers.c_str()) != 0)
        GTEST_SKIP() << "there is no overlay";
    cleared_folder in{volume.path("merged"), merged};
    EXPECT_EQ(in.clearer.keep_copy(in.synced_node(u"/a.txt", content_id(1))), clear_result::removed);
    EXPECT_THAT(in.names(), IsEmpty());
    // Detached lazily, which works even while something in it is still open. Both in and volume
    // are destroyed only after this line, in that order.
    umount2(merged.c_str(), MNT_DETACH);
}

TEST_F(path_clearer_test, moves_files_and_folders_aside_without_replacing_anything) {
    // The conflict names of all rounds can carry the same time, so a name that is already taken
    // has to lead to another one.
    for (int copy = 0; copy < 3; ++copy) { // within one second
        write("a.txt", "file " + std::to_string(copy));
        write("folder/" + std::to_string(copy), "");
        EXPECT_EQ(in.clearer.move_aside(u"/a.txt"), clear_result::moved_aside);
        EXPECT_EQ(in.clearer.move_aside(u"/folder"), clear_result::moved_aside);
    }
    EXPECT_EQ(in.clearer.move_aside(u"/a.txt"), clear_result::missing);
    // The extension stays last, behind the addition; the folders have none.
    EXPECT_THAT(in.names(),
                testing::Each(testing::ContainsRegex("^(a|folder)\\(.* conflict .*\\)(\\.txt)?$")));
    // Three files and three folders: a lower count would mean that a move had replaced the result
    // of an earlier one.
    EXPECT_EQ(in.names().size(), 6);
}

TEST_F(path_clearer_test, gives_conflict_names_that_fit_and_can_be_synced) {
    const std::string options = plugin_support::get_app_data_dir(true, false) + "Appsetting.cfg";
    // Fills the root's path up to 244 characters, so an addition for a conflict fits only if
    // letters of the name are dropped.
    const std::string longest(244 - scratch.path("root\\").size(), 'a'); // that can be synced
    std::string kanji, emoji;
    // 83 signs of 3 bytes and ".txt" make 253 bytes, 62 of 4 bytes make 252 with it: both just
    // below the 255 that common Linux file systems allow for a name, though they are far fewer
    // characters.
    for (int i = 0; i < 83; ++i) kanji += "漢";
    for (int i = 0; i < 62; ++i) emoji += "😀";
    // The second name holds separators and a parent folder; the third would fill a whole file name
    // by itself.
    for (const std::string& computer : {std::string("PC1"), std::string("..\\a/b:"), std::string(255, 'c')}) {
        ASSERT_TRUE(platform::write_profile(options, "Quickmere Setting Value", "ComputerName", computer));
        // The first three are equally long, but the third has a stem of one letter and a very long
        // extension, so shortening the stem alone would not do.
        for (const std::string& name : {longest, longest.substr(4) + ".txt", "a." + longest.substr(2),
                                        kanji + ".txt", emoji + ".txt"}) {
            SCOPED_TRACE(computer + ", " + name);
            write(name, name);
            EXPECT_EQ(in.clearer.move_aside(u'/' + utf8_to_wide(name)), clear_result::moved_aside);
            ASSERT_EQ(in.names().size(), 1);
            const std::string moved = in.names()[0];
            EXPECT_EQ(content_on_disk(in.disk / moved), name);
            EXPECT_EQ(moved.substr(0, 1), name.substr(0, 1));
            // A cut through a character of several bytes or through a surrogate pair would show up
            // as the replacement character.
            EXPECT_EQ(moved.find("\uFFFD"), moved.npos) << moved;
            EXPECT_FALSE(is_reserved_device_name(file_path::from_utf8(scratch.path("root\\" + moved))))
                << moved;
            // Makes names()[0] the file of the next round again.
            fs::remove(in.disk / moved);
        }
    }
    ASSERT_TRUE(platform::write_profile(options, "Quickmere Setting Value", "ComputerName", ""));

    // Where no name would be short enough, the file's own stays whole.
    const std::u16string deep = u"C:\\" + std::u16string(230, u'd') + u"\\report.txt";
    EXPECT_TRUE(make_conflict_path(file_path(deep), in.locale, platform::current_file_time())
                    .base_name()
                    .text()
                    .starts_with(u"report("));
}

TEST_F(path_clearer_test, removes_a_folder_only_if_nothing_of_the_user_is_in_it) {
    // One entry that is not of the disposable sort keeps everything, including the Thumbs.db
    // beside it. A subfolder counts even when it is empty, and so does a name with a backslash,
    // which is an ordinary character on Linux but separates folders in the engine's paths.
    const struct {
        std::vector<std::string> files; // a trailing slash makes a folder
        clear_result result;
    } cases[] = {
        {{}, clear_result::removed},
        {{"Thumbs.db", "Desktop.ini", "~$a.doc"}, clear_result::removed},
        {{"Thumbs.db", "a.txt"}, clear_result::not_empty},
        {{"Thumbs.db", "sub/"}, clear_result::not_empty},
        {{"Thumbs.db", ".norvek.cache/"}, clear_result::not_empty},
        {{"Thumbs.db", "in\\visible"}, clear_result::not_empty},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(testing::PrintToString(c.files));
        fs::create_directory(in.disk / "folder");
        for (const std::string& file : c.files) {
            if (file.ends_with('/'))
                fs::create_directory(in.disk / "folder" / file);
            else
                write("folder/" + file, "content");
        }
        EXPECT_EQ(in.clearer.remove_local_folder(u"/folder"), c.result);
        if (c.result == clear_result::removed)
            EXPECT_THAT(in.names(), IsEmpty());
        else
            EXPECT_EQ(names_on_disk(in.disk / "folder").size(), c.files.size());
        // Clears up after a refusal; after a removal nothing is left to delete, which remove_all
        // does not treat as an error.
        fs::remove_all(in.disk / "folder");
    }
    EXPECT_EQ(in.clearer.remove_local_folder(u"/folder"), clear_result::missing);

    write("file", "content");
    EXPECT_EQ(in.clearer.remove_local_folder(u"/file"), clear_result::differs);
    write("folder/~new.tmp", "an editor's save");
    // The open writer turns the answer into try_later, and the file has to survive with its
    // content.
    std::ofstream editor(in.disk / "folder/~new.tmp", std::ios::app);
    EXPECT_EQ(in.clearer.remove_local_folder(u"/folder"), clear_result::try_later);
    editor.close();
    EXPECT_EQ(content_on_disk(in.disk / "folder/~new.tmp"), "an editor's save");
}

TEST_F(path_clearer_test, creates_and_moves_nothing_while_the_root_is_missing) {
    write("a.txt", "synced");
    fs::create_directory(in.disk / "folder");
    const file_node node = in.synced_node(u"/a.txt", content_id(1));
    // The file and the folder exist on the disk, so only the state of the root can be the reason
    // for these refusals.
    const auto try_all = [&] {
        EXPECT_EQ(in.clearer.keep_copy(node), clear_result::try_later);
        EXPECT_EQ(in.clearer.move_aside(node.path), clear_result::try_later);
        EXPECT_EQ(in.clearer.remove_local_folder(u"/folder"), clear_result::try_later);
        EXPECT_FALSE(in.root.create_folders(in.folder.make_local_path(u"/new")));
        EXPECT_FALSE(in.root.flush());
    };
    in.is_present = false; // another folder is in its place
    try_all();
    // Even the cache's own folder must not appear here, as this folder may belong to something
    // else.
    EXPECT_THAT(in.names(), ElementsAre("a.txt", "folder"));
    EXPECT_FALSE(fs::exists(in.disk / ".norvek.cache"));

    in.is_present = true;
    // The root still counts as present, so the calls have to fail by themselves. Creating the
    // missing parents of a path would bring the root back as an empty folder.
    fs::rename(in.disk, scratch.native() / "elsewhere"); // but nobody has noticed yet
    EXPECT_FALSE(in.root.create_folders(in.folder.make_local_path(u"/new/folder")));
    // The file to be kept does exist, so the cache itself must refuse rather than make its folder,
    // and with it the root, anew.
    EXPECT_TRUE(
        in.cache.keep_copy(file_path::from_utf8(scratch.path("elsewhere\\a.txt")), content_id(1)).empty());
    EXPECT_FALSE(fs::exists(in.disk));
}

} // namespace
} // namespace halvesta
