/*
 * Checks how paths with drive letters are brought to one form, mapped to Linux paths and back, and
 * found on disk in any case of a to z. C: stands for the home folder and Z: for the root. Many
 * tests build a tree in a scratch folder and look it up in a case other than the one on disk; some
 * let a second thread rename entries meanwhile. A path_argument also carries the length of the
 * trusted part, below which links are not followed.
 */
#include "platform/files/path.h"

#include "platform/error.h"
#include "platform/files/access.h"
#include "platform/files/directory.h"
#include "platform/files/file.h"
#include "platform/files/internal/native_place.h"
#include "support/scratch_folder.h"

#include <algorithm>
#include <atomic>
#include <functional>
#include <gtest/gtest.h>
#include <sys/resource.h>
#include <thread>

namespace {

using namespace platform;
using namespace std::string_literals;
namespace fs = std::filesystem;

std::string home() {
    return std::getenv("HOME");
}

TEST(path, has_one_normal_form) {
    // Separators, dots and the drive's case are normalized, and .. stops at the root. Names
    // themselves stay as they are, even with a final dot or with characters such as * and ?.
    const struct {
        std::string_view given, full, native;
    } cases[] = {
        {"C:\\", "C:\\", ""},
        {"c:\\a\\b.txt", "C:\\a\\b.txt", "/a/b.txt"},
        {"C:/a//b/", "C:\\a\\b", "/a/b"},
        {"C:\\a\\.\\b\\..\\c", "C:\\a\\c", "/a/c"},
        {"C:\\..\\..\\etc", "C:\\etc", "/etc"},
        {"C:\\*?<>|:\"", "C:\\*?<>|:\"", "/*?<>|:\""},
        {"C:\\...\\ a .", "C:\\...\\ a .", "/.../ a ."},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(full_path(c.given), c.full) << c.given;
        EXPECT_EQ(to_native_text(c.given), home() + std::string(c.native)) << c.given;
    }
    EXPECT_EQ(to_native_text("Z:\\"), "/");
    EXPECT_EQ(to_native_text("z:\\usr\\..\\tmp"), "/tmp");
}

TEST(path, starts_in_the_current_folder_when_it_is_relative) {
    const scratch_folder scratch;
    const fs::path before = fs::current_path();
    fs::current_path(scratch.native());
    EXPECT_EQ(find_folder(known_folder::current), scratch.path());
    EXPECT_EQ(full_path("a\\b"), scratch.path("a\\b"));
    EXPECT_EQ(full_path("..\\b"), "C:\\b");
    // With C: current, C:b starts in the current folder, while Z:b below starts at the root of Z:.
    EXPECT_EQ(full_path("C:b"), scratch.path("b"));
    EXPECT_EQ(full_path("\\b"), "C:\\b");
    EXPECT_EQ(full_path("Z:b"), "Z:\\b");
    // The current folder belongs to the whole process, so later tests need it back.
    fs::current_path(before);
}

TEST(path, is_translated_from_linux_by_the_longest_match) {
    EXPECT_EQ(from_native_path(home()), "C:\\");
    EXPECT_EQ(from_native_path(home() + "/a/b"), "C:\\a\\b");
    // The home folder's text is a prefix here, but the match has to end at a separator: home with
    // "-not" appended is another folder and lies on Z:.
    EXPECT_EQ(full_path(from_native_path(home() + "-not/a").value()).value().substr(0, 3), "Z:\\");
    EXPECT_EQ(from_native_path("/"), "Z:\\");
    EXPECT_EQ(from_native_path("/usr/lib/"), "Z:\\usr\\lib");
    // A backslash in a Linux name would read as a separator, and 0xFF is not UTF-8, so neither has
    // a translation.
    EXPECT_EQ(from_native_path("/a\\b"), std::nullopt);
    EXPECT_EQ(from_native_path("/a\xFF"), std::nullopt);
}

TEST(path, is_refused_with_a_reason) {
    // Length is judged before the path is normalized: "C:" with 32,766 backslashes has 32,768
    // characters and is refused, though it would shrink to "C:\". A single name of 256 bytes is
    // also too long. The suffix s keeps the text behind the zero character.
    const std::pair<std::string, std::uint32_t> cases[] = {
        {"", path_not_found},
        {"\\\\server\\share", path_not_found},
        {"D:\\a", path_not_found},
        {"C:\\a\0b"s, invalid_name},
        {"C:\\a\xFF", invalid_name},
        {"C:\\" + std::string(256, 'n'), name_too_long},
        {"C:" + std::string(32766, '\\'), name_too_long},
        {"C:\\no such folder\\a", path_not_found},
    };
    for (const auto& [path, reason] : cases) {
        // Cleared so that a reason left by the case before cannot pass for this one.
        set_last_error(no_error);
        EXPECT_FALSE(locate(path)) << path.substr(0, 40);
        EXPECT_EQ(last_error(), reason) << path.substr(0, 40);
    }
    std::string wide;
    // Makes 48,000 bytes but only 32,000 characters, which must be accepted because the limit
    // counts characters.
    for (int i = 0; i < 16'000; ++i) wide += "\\\u00E9"; // more bytes than characters
    EXPECT_TRUE(full_path("C:" + wide));
}

TEST(path, is_found_as_written_and_then_in_any_case) {
    const scratch_folder scratch;
    scratch.write("Docs/Report.txt");
    scratch.write("Docs/\u00C4.txt");
    scratch.write("Docs/two.txt");
    scratch.write("Docs/Two.txt");
    // An exact match wins, so two.txt and Two.txt each find themselves. Where nothing matches in
    // any case, as for New.txt, the last name stays as written in the folder that was found.
    // Unlike a and A, ä does not find Ä.
    const std::pair<std::string_view, std::string_view> cases[] = {
        {"docs\\REPORT.TXT", "Docs/Report.txt"}, {"docs\\two.txt", "Docs/two.txt"},
        {"docs\\Two.txt", "Docs/Two.txt"},       {"DOCS\\tWO.txt", "Docs/Two.txt"},
        {"docs\\New.txt", "Docs/New.txt"},       {"docs\\\u00E4.txt", "Docs/\u00E4.txt"},
    };
    for (const auto& [path, native] : cases)
        EXPECT_EQ(native_path(scratch.path(path)), scratch.native() / native) << path;

    EXPECT_FALSE(locate(scratch.path("Docs\\Report.txt\\a")));
    EXPECT_EQ(last_error(), path_not_found);
    fs::create_symlink("nowhere", scratch.native() / "Dead");
    EXPECT_FALSE(locate(scratch.path("dead\\a")));
    EXPECT_EQ(last_error(), path_not_found);
    // As the last name the dead link is an entry of its own and exists; only a path through it
    // fails.
    EXPECT_TRUE(locate(scratch.path("dead"))->exists());
}

TEST(path, follows_folders_that_others_change) {
    const scratch_folder scratch;
    const auto seen = [&](std::string_view path) { return locate(scratch.path(path))->exists(); };
    // Runs in a shell, so the changes come from another process, and nothing in this one can tell
    // the lookup about them.
    const auto run = [&](const std::string& command) {
        return std::system(("cd '" + scratch.native().string() + "' && " + command).c_str()) == 0;
    };
    ASSERT_TRUE(run("mkdir In && touch In/One"));
    EXPECT_TRUE(seen("in\\one"));
    ASSERT_TRUE(run("mv In/One In/Two"));
    EXPECT_FALSE(seen("in\\one"));
    EXPECT_TRUE(seen("in\\two"));
    ASSERT_TRUE(run("mv In Old && mkdir In && touch In/Three")); // another folder of the same name
    EXPECT_FALSE(seen("in\\two"));
    EXPECT_TRUE(seen("in\\three"));
    EXPECT_TRUE(seen("old\\two"));
    ASSERT_TRUE(run("rm -r In && mkdir In && touch In/Four"));
    EXPECT_FALSE(seen("in\\three"));
    EXPECT_TRUE(seen("in\\four"));
}

// Faster than the resolution of a folder's modification time, and enough to overflow the inotify queue.
TEST(path, follows_folders_that_change_fast) {
    const scratch_folder scratch;
    scratch.write("Name0");
    for (int i = 0; i < 1000; ++i) {
        const auto name = [&](int n) { return "Name" + std::to_string(n); };
        fs::rename(scratch.native() / name(i), scratch.native() / name(i + 1));
        ASSERT_FALSE(locate(scratch.path("name" + std::to_string(i)))->exists());
        ASSERT_TRUE(locate(scratch.path("name" + std::to_string(i + 1)))->exists());
    }
    // 20,000 changes with no lookup between them exceed the queue, so the lookup of Late must not
    // rely on having seen a notice for each.
    for (int i = 0; i < 10'000; ++i) {
        fs::create_symlink("x", scratch.native() / "Link");
        fs::remove(scratch.native() / "Link");
    }
    scratch.write("Late");
    EXPECT_TRUE(locate(scratch.path("late"))->exists());
    EXPECT_FALSE(locate(scratch.path("link"))->exists());
}

TEST(path, is_not_called_missing_while_its_case_changes) {
    const scratch_folder folder;
    folder.write("a/b/file");
    const fs::path old = folder.native() / "a", changed = folder.native() / "A";
    // Covers a changing last name, a changing first folder, and a spelling that never matches
    // exactly.
    for (const char* const name : {"a", "A", "a\\b\\file", "A\\b\\file", "A\\B\\FILE"}) {
        const std::string path = folder.path(name);
        for (int round = 0; round < 2000; ++round) {
            std::atomic<bool> ended = false;
            std::thread reader([&] {
                do EXPECT_TRUE(get_file_info(path)) << name << ' ' << last_error();
                while (!ended);
            });
            fs::rename(old, changed);
            ended = true;
            reader.join();
            fs::rename(changed, old);
        }
    }
}

TEST(path, is_not_called_missing_while_its_case_changes_without_pause) {
    const scratch_folder folder;
    folder.write("a");
    std::atomic<bool> ended = false;
    std::thread writer([&] {
        for (fs::path name = folder.native() / "a", next = folder.native() / "A"; !ended;
             std::swap(name, next))
            fs::rename(name, next);
    });
    int missed = 0;
    // Only answers that claim the file is missing count; other errors are let pass.
    for (int look = 0; look < 20'000; ++look)
        if (!get_file_info(folder.path("a")) && means_missing(last_error())) ++missed;
    ended = true;
    writer.join();
    EXPECT_EQ(missed, 0);
}

// A name that changes while its folder is read may be listed neither as it was nor as it is.
TEST(path, is_not_called_missing_while_its_large_folder_is_read) {
    const scratch_folder folder;
    for (int i = 0; i < 5000; ++i) folder.write("a name that fills the buffer " + std::to_string(i));
    folder.write("file");
    const auto forget_folder = [&] { // the cache keeps those that were used last
        // Looking into 130 other folders pushes this one out of the cache, so the next lookup has
        // to read it again.
        for (int i = 0; i < 130; ++i) {
            const std::string other = 'd' + std::to_string(i);
            fs::create_directory(folder.native() / other);
            locate(folder.path(other + "\\none"));
        }
    };
    fs::path name = folder.native() / "file", next = folder.native() / "FILE";
    for (int round = 0; round < 100; ++round) {
        forget_folder();
        std::atomic<bool> ended = false;
        std::thread reader([&] {
            // File is neither of the two names on disk, so it can be found only by reading the
            // folder's list.
            do EXPECT_TRUE(get_file_info(folder.path("File"))) << last_error();
            while (!ended);
        });
        // Moves the rename from 0 to 1,980 microseconds after the start, to meet the reading at
        // different points.
        std::this_thread::sleep_for(std::chrono::microseconds(20 * round));
        fs::rename(name, next);
        ended = true;
        reader.join();
        std::swap(name, next);
    }
}

// Callers would mistake a file that cannot be found for a deleted one.
TEST(path, is_not_called_missing_when_descriptors_have_run_out) {
    const scratch_folder scratch;
    scratch.write("Name");
    rlimit before;
    ASSERT_EQ(getrlimit(RLIMIT_NOFILE, &before), 0);
    const rlimit none{0, before.rlim_max};
    setrlimit(RLIMIT_NOFILE, &none);
    // Name has to be found from another case, for which the folder must be opened, and that fails
    // with no descriptors left.
    const bool found = get_file_info(scratch.path("name")).has_value();
    const std::uint32_t reason = last_error();
    setrlimit(RLIMIT_NOFILE, &before);
    EXPECT_FALSE(found);
    EXPECT_EQ(reason, too_many_open_files);
    EXPECT_TRUE(get_file_info(scratch.path("name")));
}

TEST(path, may_exceed_the_kernels_length_limit) {
    const scratch_folder scratch;
    // Each step adds 201 characters, so the path ends just above 32,000, far beyond the 4,096
    // bytes that Linux takes in one call.
    std::string path = scratch.path();
    while (path.size() < 32'000) path += '\\' + std::string(200, 'N');
    ASSERT_TRUE(create_directory_tree(path));
    ASSERT_TRUE(create_directory(path + "\\Last"));

    std::string other_case = path;
    std::ranges::replace(other_case, 'N', 'n');
    const auto place = locate(other_case + "\\last");
    ASSERT_TRUE(place && place->exists());
    EXPECT_TRUE(place->is_same_entry(*locate(path + "\\Last")));
    EXPECT_FALSE(locate(other_case + "\\none")->exists());
    EXPECT_FALSE(locate(other_case + "\\none\\a"));
    EXPECT_EQ(last_error(), path_not_found);
    EXPECT_EQ(list_directory(other_case)->size(), 3);
    // Trusts first only the scratch folder, then all but the last name. Both ways have to reach
    // the same entry.
    for (const std::size_t trusted : {scratch.path().size(), path.size()})
        EXPECT_TRUE(locate(path_argument(other_case + "\\last", trusted))->is_same_entry(*place));

    EXPECT_FALSE(native_path(path)); // libraries cannot open it
    EXPECT_EQ(last_error(), name_too_long);
    EXPECT_TRUE(delete_tree(scratch.path(std::string(200, 'n'))));
    EXPECT_TRUE(fs::is_empty(scratch.native()));
}

// The trusted folder may itself lie behind a link. Below it, links could be put there by others.
TEST(path, leads_through_links_only_as_far_as_it_is_trusted) {
    using path_in = const std::function<path_argument(const char*)>&;
    const struct {
        const char* what;
        std::function<bool(path_in)> act;
    } cases[] = {
        {"examine", [](path_in in) { return get_file_info(in("file")).has_value(); }},
        {"list", [](path_in in) { return list_directory(in("sub")).has_value(); }},
        {"read", [](path_in in) { return static_cast<bool>(open_file(in("file"))); }},
        {"create",
         [](path_in in) { return static_cast<bool>(open_file(in("new"), {.disposition = create_new})); }},
        {"copy from", [](path_in in) { return copy_file(in("file"), in("copy")); }},
        {"move", [](path_in in) { return move_file(in("file"), in("moved")); }},
        {"delete", [](path_in in) { return delete_file(in("file")); }},
        {"delete all", [](path_in in) { return delete_tree(in("sub")); }},
        {"make a folder", [](path_in in) { return create_directory(in("made")); }},
        {"remove a folder", [](path_in in) { return remove_directory(in("sub")); }},
        {"flush", [](path_in in) { return flush_folder_of(in("file")); }},
        {"set permissions", [](path_in in) { return copy_permissions(in("sub"), in("file")); }},
        {"reset permissions", [](path_in in) { return reset_permissions(in("file")); }},
        {"inherit permissions", [](path_in in) { return inherit_permissions(in("sub"), in("file"), 0600); }},
    };
    for (const auto& c : cases)
        for (const char* album : {"shared\\album", "SHARED\\Album"}) {
            SCOPED_TRACE(c.what + " in "s + album);
            // Fresh for each run, since the successful action may move or delete the files; the
            // refused ones come first for the same reason.
            const scratch_folder scratch;
            // own has the same content as the album, so an action that got there would succeed and
            // be noticed.
            for (const char* folder : {"real/shared/album", "own"}) {
                scratch.write(folder + "/file"s, "content");
                fs::create_directory(scratch.native() / folder / "sub");
            }
            fs::create_directory_symlink("real", scratch.native() / "root");
            fs::create_directory_symlink("../../own", scratch.native() / "real/shared/link");
            const auto below = [&](const std::string& folder) {
                // folder is captured by copy because the parameter is gone when the function is
                // called.
                return [&, folder](const char* name) {
                    return path_argument(scratch.path("Root\\") + folder + '\\' + name,
                                         scratch.path("Root").size());
                };
            };
            EXPECT_FALSE(c.act(below("shared\\link")));
            EXPECT_EQ(last_error(), name_unresolvable);
            // Three steps up from album lead past shared and Root to the scratch folder. Leaving
            // the trusted folder is refused even though own exists there.
            EXPECT_FALSE(c.act(below("shared\\album\\..\\..\\..\\own")));
            EXPECT_EQ(last_error(), path_not_found);
            EXPECT_TRUE(c.act(below(album))) << "error " << last_error();
        }
}

TEST(path, trusts_no_link_that_is_its_last_name) {
    const scratch_folder scratch;
    scratch.write("own/file", "content");
    fs::create_symlink("own/file", scratch.native() / "file");
    fs::create_directory_symlink("own", scratch.native() / "folder");
    // Trusts the scratch folder only, so file and folder, which are links, are taken as such: they
    // cannot be opened or listed, and deleting removes the link but not its target.
    const auto below = [&](const char* name) {
        return path_argument(scratch.path(name), scratch.path().size());
    };
    EXPECT_FALSE(open_file(below("file")));
    EXPECT_FALSE(list_directory(below("folder")));
    EXPECT_FALSE(get_file_info(below("folder"))->is_directory());
    EXPECT_TRUE(delete_tree(below("folder")) && delete_file(below("file")));
    EXPECT_EQ(content_on_disk(scratch.native() / "own/file"), "content");
}

TEST(path, tells_a_file_from_its_own_name_in_another_case) {
    const scratch_folder scratch;
    scratch.write("a.txt");
    const auto source = locate(scratch.path("a.txt"));
    const auto target = locate(scratch.path("A.txt"));
    // A.txt does not exist as written and resolves to a.txt. name() gives the name on disk,
    // written_name() the one asked for.
    EXPECT_TRUE(target->is_same_entry(*source));
    EXPECT_EQ(target->name(), scratch.native() / "a.txt");
    EXPECT_EQ(target->written_name(), scratch.native() / "A.txt");

    // Now both names exist and share one inode, yet they are two entries, so comparing the files
    // alone would not do.
    fs::create_hard_link(scratch.native() / "a.txt", scratch.native() / "A.txt");
    EXPECT_FALSE(locate(scratch.path("A.txt"))->is_same_entry(*locate(scratch.path("a.txt"))));

    fs::create_directory(scratch.native() / "folder");
    // Same inode and same last name, so only the folder tells these entries apart.
    fs::create_hard_link(scratch.native() / "a.txt", scratch.native() / "folder/a.txt");
    const auto find = [&](const char* name) {
        return locate(path_argument(scratch.path(name), scratch.path().size()));
    };
    EXPECT_TRUE(find("folder\\a.txt")->is_same_entry(*find("FOLDER\\a.txt")));
    EXPECT_FALSE(find("folder\\a.txt")->is_same_entry(*find("a.txt")));
}

TEST(known_folder, of_application_data_belongs_to_its_owner_alone) {
    const auto user = find_folder(known_folder::user_data);
    const auto common = find_folder(known_folder::common_data);
    ASSERT_TRUE(user && common);
    EXPECT_NE(user, common);
    // Mode 0700: the group and others get no access.
    for (const auto& path : {*user, *common})
        EXPECT_EQ(fs::status(*native_path(path)).permissions(), fs::perms::owner_all) << path;
    EXPECT_TRUE(get_file_info(*find_folder(known_folder::temporary))->is_directory());
}

} // namespace
