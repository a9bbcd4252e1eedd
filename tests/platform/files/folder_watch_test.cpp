/*
 * Drives a folder_watch against real folders and checks which notices it gives, in what order and
 * with which old names. The fixture's watch() creates and adds folders, the test then changes the
 * disk, and take() drains the notices as short texts for the matchers. Notices from the set-up
 * stay queued and would show up in the next check, so several tests drain them first. The later
 * tests overflow the kernel's queue, unmount a volume or change folders from several threads.
 */
#include "platform/files/folder_watch.h"

#include "platform/error.h"
#include "platform/files/directory.h"
#include "platform/threads/wait.h"
#include "support/enforced_permissions.h"
#include "support/scratch_folder.h"
#include "support/small_volume.h"

#include <atomic>
#include <gmock/gmock.h>
#include <map>
#include <sys/resource.h>
#include <sys/stat.h>
#include <thread>

namespace {

using namespace platform;
using testing::ElementsAre;
using testing::IsEmpty;
using change = folder_notice::change;
namespace fs = std::filesystem;

class folder_watches : public testing::Test {
protected:
    // Creates folders and watches them, parents first.
    void watch(const std::vector<std::string>& folders) {
        for (const auto& folder : folders) {
            // Creating the folder before adding it lets a parent from earlier in the list report
            // it, so watch({"", "deep"}) leaves "appeared deep/" in the queue.
            fs::create_directories(at(folder));
            ASSERT_TRUE(watched.add(path(folder))) << folder << ' ' << last_error();
        }
    }
    fs::path at(const std::string& name) const { return scratch.native() / name; }
    std::string path(std::string name) const {
        std::ranges::replace(name, '/', '\\');
        return name.empty() ? scratch.path() : scratch.path(name);
    }
    void move(const std::string& from, const std::string& to) const { fs::rename(at(from), at(to)); }

    // Takes all notices, as texts like "appeared folder/ from old".
    std::vector<std::string> take() {
        std::vector<std::string> texts;
        // The event may still be signalled after one take(), so this repeats until it no longer
        // is. A timeout of zero makes a quiet watch return an empty list at once.
        while (wait(watched.event(), 0) == wait_status::signalled)
            for (const auto& notice : watched.take()) texts.push_back(text(notice));
        return texts;
    }

    const scratch_folder scratch;
    folder_watch watched;

private:
    std::string text(const folder_notice& notice) const {
        // Indexed by the value of folder_notice::change, so the words have to keep the order of
        // that enumeration.
        static constexpr const char* names[] = {"appeared", "vanished", "written",
                                                "closed",   "touched",  "lost"};
        std::string made = names[static_cast<int>(notice.what)];
        if (!notice.path.empty()) made += ' ' + below_scratch(notice.path);
        if (notice.is_folder) made += '/';
        if (!notice.old_path.empty()) made += " from " + below_scratch(notice.old_path);
        return made;
    }
    std::string below_scratch(const std::string& path) const {
        EXPECT_TRUE(path.starts_with(scratch.path() + '\\')) << path;
        // The + 1 skips the separator. For a path no longer than the scratch folder's, min() keeps
        // substr() from throwing and the result is empty.
        std::string name = path.substr(std::min(path.size(), scratch.path().size() + 1));
        std::ranges::replace(name, '\\', '/');
        return name;
    }
};

TEST_F(folder_watches, report_each_kind_of_change) {
    watch({"", "deep"});
    EXPECT_THAT(take(), ElementsAre("appeared deep/"));
    EXPECT_EQ(wait(watched.event(), 0), wait_status::timed_out);

    // The cases build on one another and must keep their order: b is created by the second and
    // changed by later ones, and the last removes what the earlier ones left in deep.
    const struct {
        const char* what;
        std::function<void()> change;
        // Compared without regard to order. The list is empty where nothing may be reported, as
        // for a name with a backslash or one that is not UTF-8.
        std::vector<std::string> notices;
    } cases[] = {
        {"a new file",
         [&] { scratch.write("deep/a", "text"); },
         {"appeared deep/a", "written deep/a", "closed deep/a"}},
        {"an empty file", [&] { scratch.write("b"); }, {"appeared b", "closed b"}},
        {"the last-write time alone",
         [&] {
             const timespec times[2] = {{0, UTIME_OMIT}, {1, 0}};
             utimensat(AT_FDCWD, at("b").c_str(), times, 0);
         },
         {"written b"}},
        {"permissions", [&] { fs::permissions(at("b"), fs::perms::owner_all); }, {"touched b"}},
        {"a folder's permissions",
         [&] { fs::permissions(at("deep"), fs::perms::owner_all); },
         {"touched deep/"}},
        {"two files written in turn",
         [&] {
             std::ofstream a(at("deep/a")), b(at("b"));
             // Five flushed writes to each file, in alternation, must still give a single
             // "written" per file.
             for (int i = 0; i < 5; ++i) a << i << std::flush, b << i << std::flush;
         },
         {"written deep/a", "written b", "closed b", "closed deep/a"}},
        {"a link", [&] { fs::create_symlink("deep", at("link")); }, {"appeared link"}},
        {"a file that comes and goes twice",
         [&] {
             for (int i = 0; i < 2; ++i) scratch.write("c"), fs::remove(at("c"));
         },
         {"appeared c", "closed c", "vanished c", "appeared c", "closed c", "vanished c"}},
        {"what is not watched", [&] { scratch.write("deep/er/file"); }, {"appeared deep/er/"}},
        {"names without a path", [&] { scratch.write("x\\y"), scratch.write("bad\xFF"); }, {}},
        {"a removed tree",
         [&] { fs::remove_all(at("deep/er")), fs::remove_all(at("deep")); },
         {"vanished deep/er/", "vanished deep/a", "vanished deep/"}},
    };
    for (const auto& each : cases) {
        each.change();
        EXPECT_THAT(take(), testing::UnorderedElementsAreArray(each.notices)) << each.what;
    }
}

TEST_F(folder_watches, pair_the_names_of_a_rename) {
    watch({"", "one", "two"});
    for (const char* name : {"a", "one/b", "one/c", "hidden/d", "bad\xFF"}) scratch.write(name);
    take();

    move("a", "b");
    EXPECT_THAT(take(), ElementsAre("vanished a", "appeared b from a"));
    move("one/b", "two/b");
    EXPECT_THAT(take(), ElementsAre("vanished one/b", "appeared two/b from one/b"));
    move("one/c", "hidden/c");
    EXPECT_THAT(take(), ElementsAre("vanished one/c"));
    move("hidden/d", "one/d");
    EXPECT_THAT(take(), ElementsAre("appeared one/d"));
    move("bad\xFF", "good");
    EXPECT_THAT(take(), ElementsAre("appeared good"));
    // Both moves are made before a notice is read. The path of one changes hands, yet only the
    // folder from two may be named as its new owner.
    move("one", "hidden/one");
    move("two", "one");
    EXPECT_THAT(take(), ElementsAre("vanished one/", "vanished two/", "appeared one/ from two"));
}

TEST_F(folder_watches, keep_a_folder_that_was_added_before_its_rename_is_read) {
    watch({"", "a"});
    take();
    move("a", "b");
    // b is added while the notice of its rename is still queued. Reading "vanished a/" later must
    // not end this watch.
    watch({"b"});
    EXPECT_THAT(take(), ElementsAre("vanished a/", "appeared b/ from a"));
    scratch.write("b/file");
    EXPECT_THAT(take(), ElementsAre("appeared b/file", "closed b/file"));
}

TEST_F(folder_watches, know_when_another_folder_is_at_the_path) {
    watch({"", "a"});
    EXPECT_FALSE(watched.is_replaced(path("a")));
    move("a", "b");
    EXPECT_FALSE(watched.is_replaced(path("a"))); // nothing is there
    // The watch went with the folder that is now b. The new folder at its old path is a stranger:
    // is_replaced() tells so, and files in it go unreported until it is added.
    fs::create_directory(at("a"));
    EXPECT_TRUE(watched.is_replaced(path("a")));
    take();
    scratch.write("a/file");
    EXPECT_THAT(take(), IsEmpty());
    watch({"a"});
    EXPECT_FALSE(watched.is_replaced(path("a")));
    scratch.write("a/other");
    EXPECT_THAT(take(), ElementsAre("appeared a/other", "closed a/other"));
}

// Whoever adds a folder may be ahead of the notices or behind them.
TEST_F(folder_watches, follow_folders_that_change_places) {
    const struct {
        const char* what;
        std::function<void()> change;
    } cases[] = {
        {"a rename", [&] { move("a", "b"); }},
        {"a new folder of the old name", [&] { move("a", "b"), fs::create_directories(at("a/in")); }},
        {"a folder in its parent's place", [&] { move("a/in", "b"), fs::remove(at("a")), move("b", "a"); }},
        {"a folder below its own old path",
         [&] { move("a", "b"), fs::create_directory(at("a")), move("b", "a/in"); }},
        {"an exchange", [&] { move("a", "t"), move("c", "a"), move("t", "c"); }},
        {"there and back", [&] { move("a", "b"), move("b", "a"); }},
        {"out of sight", [&] { move("a", "hidden/a"); }},
        {"a part out of sight", [&] { move("a", "b"), move("b/in", "hidden/in"); }},
    };
    // Adds those of the names that exist now, parents first. Without the check, watch() would
    // create the missing ones.
    const auto watch_all = [&] {
        for (const char* name : {"a", "a/in", "a/in/in", "b", "b/in", "c", "c/in"})
            if (fs::exists(at(name))) watch({name});
    };
    watch({""});
    for (const auto& each : cases) {
        for (const bool is_ahead : {false, true}) {
            for (const char* name : {"a", "b", "c", "hidden"}) fs::remove_all(at(name));
            for (const char* name : {"a/in", "c/in", "hidden"}) fs::create_directories(at(name));
            take();
            watch_all();
            each.change();
            if (is_ahead) watch_all();
            take();
            watch_all();

            const fs::recursive_directory_iterator tree(scratch.native());
            // Listed in full before anything is created, so that the new folders are not visited
            // too.
            const std::vector<fs::path> folders(begin(tree), end(tree));
            std::vector<std::string> expected;
            // A new folder in each one shows under which path it is watched. After the exchange a,
            // a/in, c and c/in must give one notice each, such as "appeared a/in/new/"; a missing,
            // repeated or misnamed one fails the match. Folders in hidden must stay silent.
            for (const auto& folder : folders) {
                const std::string name = folder.lexically_relative(scratch.native());
                if (!name.starts_with("hidden")) expected.push_back("appeared " + name + "/new/");
                fs::create_directory(folder / "new");
            }
            EXPECT_THAT(take(), testing::UnorderedElementsAreArray(expected))
                << each.what << (is_ahead ? ", added early" : "");
        }
    }
}

TEST_F(folder_watches, end_with_all_below) {
    // The folder "a b" shares its first letter with a but is not below it, so it must outlive the
    // removal.
    watch({"", "a", "a/in", "a b"});
    take();
    watched.remove(path("a"));
    for (const char* name : {"a/file", "a/in/file", "a b/file"}) scratch.write(name);
    EXPECT_THAT(take(), ElementsAre("appeared a b/file", "closed a b/file"));
    watch({"a", "a/in"});
    scratch.write("a/in/file", "text");
    EXPECT_THAT(take(), ElementsAre("written a/in/file", "closed a/in/file"));
}

TEST_F(folder_watches, say_why_a_folder_cannot_be_watched) {
    scratch.write("file");
    fs::create_directory(at("folder"));
    fs::create_directory(at("closed"));
    fs::permissions(at("closed"), fs::perms::none);
    fs::create_directory_symlink("folder", at("link"));
    const enforced_permissions rights;
    // A missing last name differs from a missing parent. A file or a link in place of the folder
    // counts as a missing path; a link is followed only on request.
    const std::pair<const char*, std::uint32_t> cases[] = {{"missing", file_not_found},
                                                           {"missing/too", path_not_found},
                                                           {"file", path_not_found},
                                                           {"link", path_not_found},
                                                           {"closed", access_denied}};
    for (const auto& [name, reason] : cases) {
        EXPECT_FALSE(watched.add(path(name))) << name;
        EXPECT_EQ(last_error(), reason) << name;
    }
    ASSERT_TRUE(watched.add(path("link"), folder_watch::if_link::follow));
    scratch.write("folder/file");
    EXPECT_THAT(take(), ElementsAre("appeared link/file", "closed link/file"));
}

TEST_F(folder_watches, say_when_the_system_allows_no_more) {
    rlimit before{};
    getrlimit(RLIMIT_NOFILE, &before);
    // The hard limit stays as it is, since an unprivileged process could not raise it again.
    const rlimit none{0, before.rlim_max};
    setrlimit(RLIMIT_NOFILE, &none);
    folder_watch refused;
    // Restored before the checks, so add() has to fail because of what happened during
    // construction.
    setrlimit(RLIMIT_NOFILE, &before);
    EXPECT_EQ(refused.event(), handle::none);
    EXPECT_FALSE(refused.add(path("")));
    EXPECT_EQ(last_error(), too_many_open_files);
    EXPECT_THAT(refused.take(), IsEmpty());
}

TEST_F(folder_watches, report_lost_notices) {
    watch({""});
    for (int i = 0; i < 10'000; ++i) scratch.write(std::to_string(i)); // two notices each; 16,384 are queued
    const auto notices = take();
    EXPECT_EQ(notices.back(), "lost");
    EXPECT_EQ(std::ranges::count(notices, "lost"), 1);
    scratch.write("next");
    EXPECT_THAT(take(), ElementsAre("appeared next", "closed next"));
}

// Each watch that ends leaves an event in the kernel's queue, which holds 16,384.
TEST_F(folder_watches, lose_nothing_when_a_large_tree_is_removed_and_added_again) {
    const small_volume volume("tmpfs"); // many folders take long on a busy disk
    if (!volume) GTEST_SKIP() << "mounting is not allowed here";
    const auto add_all = [&] {
        for (int i = 0; i < 20'000; ++i) {
            const std::string name = std::to_string(i);
            fs::create_directories(volume.native() / name);
            ASSERT_TRUE(watched.add(volume.path(name))) << last_error();
        }
    };
    add_all();
    // The volume's root was never added itself; its path ends the 20,000 watches below it. Their
    // end must not crowd out the notices of the scratch folder.
    watched.remove(volume.path(""));
    watch({""});
    scratch.write("file");
    EXPECT_THAT(take(), ElementsAre("appeared file", "closed file"));

    add_all();
    watched.remove(volume.path(""));
    add_all();
    EXPECT_THAT(take(), IsEmpty());
    for (int i = 0; i < 20'000; i += 10) fs::create_directory(volume.native() / std::to_string(i) / "new");
    // Asks the watch directly, as below_scratch() expects paths in the scratch folder. Every tenth
    // of 20,000 folders has a new one, which makes 2,000.
    EXPECT_EQ(watched.take().size(), 2'000);
}

TEST_F(folder_watches, lose_nothing_when_a_folder_is_added_again_while_it_changes) {
    watch({""});
    scratch.write("a");
    take();
    constexpr int renames = 4'000; // two notices each; 16,384 are queued
    for (int round = 0; round < 20; ++round) {
        std::atomic<bool> ended = false;
        std::thread writer([&] {
            for (int i = 0; i < renames; i += 2) {
                move("a", "b");
                move("b", "a");
            }
            ended = true;
        });
        while (!ended) EXPECT_TRUE(watched.add(path("")));
        writer.join();
        ASSERT_EQ(take().size(), 2 * renames);
    }
}

TEST_F(folder_watches, end_silently_with_their_volume) {
    const small_volume volume("tmpfs");
    if (!volume) GTEST_SKIP() << "mounting is not allowed here";
    ASSERT_TRUE(watched.add(volume.path("")));
    // A watch that held the folder open would make the volume busy and this call fail.
    ASSERT_EQ(umount(volume.native().c_str()), 0);
    EXPECT_THAT(take(), IsEmpty());
}

TEST_F(folder_watches, pair_all_renames_of_a_storm) {
    watch({"", "a", "b", "c"});
    fs::create_directory(at("outside"));
    constexpr int rounds = 2'000;
    std::atomic<int> running = 3;
    std::vector<std::thread> threads;
    // Each moves a file around, every fourth time out of what is watched.
    for (int id = 0; id < 3; ++id)
        threads.emplace_back([&, id] {
            const std::string name = '/' + std::to_string(id);
            const std::string places[] = {"a" + name, "b" + name, "c" + name, "outside" + name};
            scratch.write(places[3]);
            // For i = 0, 1, 2, 3 the file goes from outside to a, to b, to c and back outside. In
            // 2,000 rounds each thread makes each of these moves 500 times.
            for (int i = 0; i < rounds; ++i) move(places[(i + 3) % 4], places[i % 4]);
            --running;
        });
    // Adds and ends watches while the main thread takes notices. With an odd i the watch is left
    // to end with its folder.
    threads.emplace_back([&] {
        for (int i = 0; running > 0; ++i) {
            const std::string name = "more " + std::to_string(i % 50);
            fs::create_directory(at(name));
            EXPECT_TRUE(watched.add(path(name)));
            if (i % 2 == 0) watched.remove(path(name));
            fs::remove(at(name));
        }
    });

    std::map<std::string, int> renames; // by old and new folder
    bool lost = false;
    // Once the threads that move files are done, goes on until the queue is empty; their last
    // notices are in it by then.
    while (running > 0 || wait(watched.event(), 0) == wait_status::signalled) {
        wait(watched.event(), 10);
        for (const auto& notice : watched.take()) {
            lost |= notice.what == change::lost;
            if (notice.what != change::appeared || notice.is_folder) continue;
            const auto folder = [&](const std::string& of) {
                // The first letter below the scratch folder. A file from outside has no old path,
                // which gives the key ">a".
                return of.empty() ? "" : of.substr(scratch.path().size() + 1, 1);
            };
            ++renames[folder(notice.old_path) + '>' + folder(notice.path)];
        }
    }
    for (auto& thread : threads) thread.join();
    if (lost) GTEST_SKIP() << "the kernel's queue was full";
    // Three threads with 500 moves each make 1,500. The move from c to outside makes nothing
    // appear and so has no entry.
    const int each = 3 * rounds / 4;
    EXPECT_THAT(renames, ElementsAre(testing::Pair(">a", each), testing::Pair("a>b", each),
                                     testing::Pair("b>c", each)));
}

} // namespace
