// Downloads from the storage service, by the download service as it is built.
#include "peers/nginx_server.h"
#include "peers/proxy_servers.h"
#include "support/enforced_permissions.h"
#include "support/small_volume.h"
#include "support/watched_syncs.h"
#include "sync_engine/transfer/download/download_rig.h"

namespace halvesta {
namespace {

namespace fs = std::filesystem;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::Not;

TEST(download_task_manager, brings_a_tree_into_an_empty_folder) {
    download_rig rig;
    const std::string large(9'000'001, 'x');
    rig.store({"one", "two", large});
    // A version without content is a folder. "/docs" and "/docs/deep" come after files inside
    // them, so the result must not depend on the order of the announcement.
    const std::vector<download_rig::version> tree{
        {"/a", "one"},      {"/docs/deep/b", "two"}, {"/docs/large", large}, {"/docs", {}},
        {"/docs/deep", {}}, {"/empty", ""},          {"/docs/same", "one"},
    };
    rig.announce(tree);
    rig.start();
    // The count covers files and folders alike: four files with content, one empty file and two
    // folders.
    EXPECT_THAT(rig.next("downloaded"), testing::StartsWith("downloaded 7 "));
    for (const auto& [path, content] : tree) {
        EXPECT_TRUE(rig.on_disk(path) == content.value_or("/")) << path;
        EXPECT_TRUE(rig.is_synced(path)) << path;
    }
    // "/a" and "/docs/same" share the content "one", which is fetched once. The empty file and the
    // folders need no download.
    EXPECT_EQ(rig.downloads(), 3);
}

// What stands at a path, what the engine knew of it, and what becomes of it when the service's version comes.
TEST(download_task_manager, makes_room_without_losing_anything_of_the_user) {
    // How much the engine has recorded: nothing, a synced version, a change with its hash, or a
    // change whose hash is still missing.
    enum class known { nothing, synced, pending, unhashed };
    // With `kept`, the old file goes to the kept copies. With `conflict`, it stays beside the new
    // one under a longer name. With `replaced`, an empty folder goes without a copy. With
    // `accepted`, what is there already is the version.
    enum class end { kept, conflict, replaced, accepted };
    using content = std::optional<std::string>; // none is a folder
    // "emptied-there" is the odd one: the old file was synced, yet it ends as a conflict copy,
    // because an empty version must not push content out of the user's sight.
    const struct {
        const char* name;
        content here;
        known before;
        content service;
        end ending;
    } cases[] = {
        {"synced", "old", known::synced, "new", end::kept},
        {"edited", "mine", known::pending, "new", end::conflict},
        {"edited-unhashed", "mine", known::unhashed, "new", end::conflict},
        {"unnoticed", "mine", known::nothing, "new", end::conflict},
        {"same-edit", "new", known::pending, "new", end::accepted},
        {"emptied-there", "old", known::synced, "", end::conflict},
        {"empty-on-both", "", known::nothing, "", end::accepted},
        {"empty-here", "", known::synced, "new", end::kept},
        {"file-for-folder", "old", known::synced, {}, end::kept},
        {"edit-for-folder", "mine", known::pending, {}, end::conflict},
        {"folder-for-folder", {}, known::nothing, {}, end::accepted},
        {"folder-for-file", {}, known::synced, "new", end::replaced},
        {"folder-for-empty", {}, known::synced, "", end::replaced},
    };
    // A file that takes the place of another must take over its permissions, so these differ from
    // the usual default.
    constexpr fs::perms private_file{0640};
    download_rig rig;
    rig.store({"new"});
    std::vector<download_rig::version> versions;
    for (const auto& c : cases) {
        const std::string path = std::string("/") + c.name;
        const fs::path file = rig.folder.disk / c.name;
        if (c.here)
            std::ofstream(file) << *c.here, permissions(file, private_file);
        else
            fs::create_directory(file);
        // Only files with content whose hash the engine is meant to know get one. Empty files and
        // folders are recorded without.
        const content hashed = c.before == known::unhashed || !c.here || c.here->empty() ? content() : c.here;
        if (c.before == known::synced) rig.record_synced(path, hashed);
        if (c.before == known::pending || c.before == known::unhashed) rig.record(path, hashed);
        versions.push_back({path, c.service});
    }
    rig.download(versions);

    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        const std::string path = std::string("/") + c.name;
        EXPECT_EQ(rig.on_disk(path), c.service.value_or("/"));
        EXPECT_TRUE(rig.is_synced(path));
        if (c.here && c.service) {
            EXPECT_EQ(status(rig.folder.disk / c.name).permissions(), private_file);
        }
        std::vector<std::string> conflicts, kept;
        // The bracket ends the name, so "edited(" does not also match the copies of
        // "edited-unhashed".
        for (const std::string& name : rig.folder.names())
            if (name.starts_with(std::string(c.name) + '(')) conflicts.push_back(rig.on_disk('/' + name));
        for (const fs::path& copy : rig.folder.kept())
            if (copy.filename().string().ends_with(std::string("_") + c.name))
                kept.push_back(content_on_disk(copy));
        const std::vector<std::string> old{c.here.value_or("/")}, none;
        EXPECT_EQ(conflicts, c.ending == end::conflict ? old : none);
        EXPECT_EQ(kept, c.ending == end::kept ? old : none);
    }
    EXPECT_EQ(rig.downloads(), 0); // one of the edits has the content
}

TEST(download_task_manager, takes_contents_that_are_here_already) {
    download_rig rig;
    const auto write = [&](const std::string& name, std::string_view content) {
        fs::create_directories((rig.folder.disk / name).parent_path());
        std::ofstream(rig.folder.disk / name) << content;
    };
    write("a", "in another file");
    write("b", "kept");
    write("c", "edited");
    write("d", "damaged");
    for (const char* const name : {"a", "b", "c", "d"})
        rig.record_synced(std::string("/") + name, content_on_disk(rig.folder.disk / name));
    rig.run([&] {
        // Moves both files to the kept copies, so their contents are no longer at their paths but
        // can still be found.
        for (const char* const path : {"/b", "/d"})
            EXPECT_EQ(rig.folder.clearer.keep_copy(*rig.node(path)), clear_result::removed);
    });
    // Neither shows: an edit that keeps size and time, and a write to a kept copy.
    const fs::file_time_type time = last_write_time(rig.folder.disk / "c");
    // The record still has the hash of "edited", and size and time agree with it. Only reading the
    // bytes shows that this is no source for "/3".
    write("c", "EDITED");
    last_write_time(rig.folder.disk / "c", time);
    for (const fs::path& copy : rig.folder.kept())
        if (content_on_disk(copy) == "damaged") std::ofstream(copy) << "DAMAGED";
    // A finished download lies in the cache under the hex form of its content id. It is used for
    // "/5" without asking the service.
    write(".norvek.cache/" + hex_encode(id_of("downloaded")), "downloaded");

    // Only the two contents whose local sources are spoilt are on the service. The other three can
    // come from nowhere but the disk.
    rig.store({"edited", "damaged"});
    const std::vector<download_rig::version> versions{
        {"/1", "in another file"}, {"/2", "kept"}, {"/3", "edited"}, {"/4", "damaged"}, {"/5", "downloaded"}};
    rig.download(versions);
    for (const auto& [path, content] : versions) EXPECT_EQ(rig.on_disk(path), content) << path;
    EXPECT_EQ(rig.downloads(), 2);
    // "/a" is synced and still wanted, so it was copied and not moved.
    EXPECT_EQ(rig.on_disk("/a"), "in another file");
    // Both are still there: one was copied for "/2", and the other was passed over because its
    // bytes no longer match.
    EXPECT_EQ(rig.folder.kept().size(), 2);
}

// A path may wait for long, so that happens while one does.
TEST(download_task_manager, deletes_only_what_a_killed_run_has_left) {
    download_rig rig;
    const fs::path cache = rig.folder.disk / ".norvek.cache";
    fs::create_directory(cache);
    // Empty files under names that the engine gives its own temporaries. "copy" without a number
    // is not such a name and must stay.
    for (const char* const name : {"copy12", "room"}) std::ofstream(cache / name).close();
    std::ofstream(cache / "copy") << "the user's own";
    // The service does not have this content, so the path goes on waiting during the clean-up.
    rig.announce({{"/waiting", "none has this"}});
    rig.start();
    rig.wait_until([&] { return names_on_disk(cache) == std::vector<std::string>{"copy"}; });
}

TEST(download_task_manager, downloads_a_content_once_for_many_files) {
    download_rig rig;
    rig.store({"same"});
    std::vector<download_rig::version> versions;
    // Spreads 200 files over seven folders that are not announced themselves; number 9 becomes
    // "/2/9".
    for (int i = 0; i < 200; ++i)
        versions.push_back({"/" + std::to_string(i % 7) + '/' + std::to_string(i), "same"});
    rig.download(versions);
    for (const auto& [path, content] : versions) EXPECT_TRUE(rig.is_synced(path)) << path;
    EXPECT_EQ(rig.downloads(), 1);
    // The download returned at the first "downloaded" line. An empty queue shows that there was
    // one report for all and not one for each batch.
    EXPECT_EQ(rig.lines().size(), 0);
}

TEST(download_task_manager, never_installs_wrong_bytes) {
    const nginx_server server;
    server.files().write("sample", "wrong");
    download_rig rig;
    rig.store({"any"});
    // Must come after the upload, which sets the address to that of its own session. The question
    // mark turns the rest of the URL into a query, so each request gets the same file.
    rig.use_server(server.url("sample?"));
    rig.announce({{"/a", "right"}, {"/b", "right"}});
    rig.start();
    const std::string mismatch = hex_encode(id_of("right")) + "-33102";
    // Two mismatches show that the manager has tried again after the first, and still nothing may
    // be in the folder.
    rig.wait_until([&] { return download_counters[mismatch] >= 2; });
    EXPECT_THAT(rig.folder.names(), IsEmpty());
    // The address now has the right bytes. Both files must come by a later attempt, without
    // another announcement.
    server.files().write("sample", "right");
    rig.next("downloaded 2");
    EXPECT_EQ(rig.on_disk("/a") + rig.on_disk("/b"), "rightright");
}

TEST(download_task_manager, gives_way_to_edits_during_a_download) {
    download_rig rig;
    for (const char* const name : {"known", "equal", "gone"}) {
        std::ofstream(rig.folder.disk / name) << "old";
        rig.record_synced(std::string("/") + name, "old");
    }
    rig.store({"new"});
    rig.announce({{"/known", "new"}, {"/equal", "new"}, {"/gone", "new"}, {"/unknown", "new"}});
    // Runs once the download has started, so the edits fall between the decision to install and
    // the installation itself.
    rig.on_download = [&] {
        // "my edit" has 7 bytes where the record says 3, so the edit shows at once. "My!" has as
        // many bytes as "new", and so has the new content of "equal".
        std::ofstream(rig.folder.disk / "known") << "my edit";
        std::ofstream(rig.folder.disk / "unknown") << "My!";
        std::ofstream(rig.folder.disk / "equal") << "new";
        fs::remove(rig.folder.disk / "gone");
    };
    rig.start();
    // Those of the same size wait until the change detection has seen and hashed them. Until then they are
    // looked at again and again.
    std::set<std::string> looks;
    while (looks.size() < 2) looks.insert(rig.next("look"));
    EXPECT_THAT(looks, ElementsAre("look /equal", "look /unknown"));
    rig.record("/unknown", "My!");
    rig.record("/equal", "new");
    rig.next("downloaded");
    for (const char* const path : {"/known", "/equal", "/gone", "/unknown"}) {
        EXPECT_EQ(rig.on_disk(path), "new") << path;
        EXPECT_TRUE(rig.is_synced(path)) << path;
    }
    // The names are sorted: equal, gone, known, its conflict copy, unknown, its conflict copy.
    // "equal" has no copy because the edit was the very version that came.
    const std::vector<std::string> names = rig.folder.names();
    ASSERT_EQ(names.size(), 6);
    EXPECT_EQ(rig.on_disk('/' + names[3]), "my edit");
    EXPECT_EQ(rig.on_disk('/' + names[5]), "My!");
}

// They were corrected in another folder and moved back, and the change detection does not know it yet.
TEST(download_task_manager, gives_way_to_corrected_files_of_the_old_size_and_time) {
    download_rig rig;
    const scratch_folder outside;
    for (const std::string name : {"photo", "title"}) {
        const fs::path file = rig.folder.disk / name, corrected = outside.native() / name;
        std::ofstream(file) << "10:00";
        rig.record_synced('/' + name, "10:00");
        usleep(20'000); // so that the next file is not as old
        std::ofstream(corrected) << "11:00";
        // Size and modification time now match the record. Moving a file keeps its birth time, so
        // that is the one thing left to tell the two apart.
        last_write_time(corrected, last_write_time(file));
        rename(corrected, file);
    }
    if (rig.node("/photo")->local.ctime == 0) GTEST_SKIP() << "the file system tells no birth time";
    // The new photo has the same 5 bytes in length as the correction, the new title is longer.
    // Neither may be installed before the correction is recorded.
    rig.store({"12:00", "10:00, at the beach"});
    rig.announce({{"/photo", "12:00"}, {"/title", "10:00, at the beach"}});
    rig.start();
    std::set<std::string> looks;
    while (looks.size() < 2) looks.insert(rig.next("look"));
    for (const char* const path : {"/photo", "/title"}) rig.record(path, "11:00");
    rig.next("downloaded");
    // Sorted, these are photo, its conflict copy, title and its conflict copy.
    const std::vector<std::string> names = rig.folder.names();
    ASSERT_EQ(names.size(), 4);
    EXPECT_EQ(rig.on_disk("/photo") + rig.on_disk('/' + names[1]), "12:0011:00");
    EXPECT_EQ(rig.on_disk("/title") + rig.on_disk('/' + names[3]), "10:00, at the beach11:00");
}

TEST(download_task_manager, does_nothing_while_the_root_is_missing) {
    download_rig rig;
    rig.store({"one"});
    const fs::path elsewhere = rig.folder.disk.string() + "-moved";
    rename(rig.folder.disk, elsewhere);
    // The flag is how the engine learns that the root is missing; it is set on the engine's own
    // thread.
    rig.run([&] { rig.folder.is_present = false; });
    rig.announce({{"/a", "one"}, {"/folder", {}}, {"/empty", ""}});
    rig.start();
    // At the rig's rate of 20, these fifteen seconds of the engine's time take about 0.75 real
    // ones.
    rig.pass(15'000);
    // Creating the root anew would put files where the user's volume is not mounted.
    EXPECT_FALSE(exists(rig.folder.disk));
    EXPECT_THAT(names_on_disk(elsewhere), IsEmpty());
    EXPECT_EQ(rig.downloads(), 0);
    // The folder must be back before the flag says so, or the engine would work on a root that is
    // still missing. After that it goes on by itself, without another start.
    rename(elsewhere, rig.folder.disk);
    rig.run([&] { rig.folder.is_present = true; });
    rig.next("downloaded 3");
    EXPECT_THAT(rig.folder.names(), ElementsAre("a", "empty", "folder"));
}

// As when a stick is pulled out while it is flushed. A file that were recorded would count as deleted.
TEST(download_task_manager, brings_a_file_again_that_was_lost_before_it_was_flushed) {
    download_rig rig;
    rig.store({"one"});
    rig.announce({{"/a", "one"}});
    bool is_lost = false;
    rig.run([&] {
        rig.folder.before_look = [&] {
            // Returns early until the file has been installed. The first look after that finds it
            // gone and the root missing.
            if (!fs::remove(rig.folder.disk / "a")) return;
            is_lost = true;
            rig.folder.is_present = false;
        };
    });
    rig.start();
    rig.wait_until([&] { return is_lost; });
    rig.run([&] {
        // The hook is taken out before the root is back, or it would delete the second copy as
        // well.
        rig.folder.before_look = nullptr;
        rig.folder.is_present = true;
    });
    // The count is 1: the lost installation must not have been counted.
    rig.next("downloaded 1 /a");
    EXPECT_EQ(rig.on_disk("/a"), "one");
    EXPECT_TRUE(rig.is_synced("/a"));
}

TEST(download_task_manager, waits_for_paths_that_cannot_be_installed) {
    download_rig rig;
    rig.store({"one", "two"});
    const scratch_folder outside;
    // Writing through the link would put the file outside the synced folder, so this path has to
    // wait.
    fs::create_directory_symlink(outside.native(), rig.folder.disk / "link");
    fs::create_directory(rig.folder.disk / "locked");
    permissions(rig.folder.disk / "locked", fs::perms(0555));
    std::optional<enforced_permissions> as_user;
    rig.run([&] { as_user.emplace(); });

    rig.announce({{"/link/a", "one"}, {"/locked/a", "one"}, {"/b", "one"}, {"/c", "two"}});
    rig.start();
    const std::vector<std::string> problems{rig.next("problem"), rig.next("problem")};
    EXPECT_THAT(problems, testing::UnorderedElementsAre("problem /link/a", "problem /locked/a"));
    // The file count is of what still waits. Four paths were announced, and two of them are done.
    rig.wait_until([&] { return rig.manager().file_count() == 2; });
    rig.pass(20'000);
    EXPECT_THAT(rig.lines(), testing::Each(testing::Not(testing::StartsWith("problem")))); // told only once
    EXPECT_TRUE(rig.is_synced("/b"));
    EXPECT_TRUE(rig.is_synced("/c"));
    EXPECT_EQ(rig.icon("/link/a"), file_state::failed);
    EXPECT_EQ(rig.icon("/locked/a"), file_state::failed);
    EXPECT_THAT(names_on_disk(outside.native()), IsEmpty());

    // With the link gone, the engine can make a plain folder of that name.
    fs::remove(rig.folder.disk / "link");
    permissions(rig.folder.disk / "locked", fs::perms(0755));
    // The report comes when nothing waits any more, and it counts all four, also the two that were
    // installed long before.
    rig.next("downloaded 4");
    EXPECT_EQ(rig.icon("/link/a"), file_state::synced);
    EXPECT_EQ(rig.icon("/locked/a"), file_state::synced);
    EXPECT_EQ(rig.on_disk("/link/a"), "one");
    rig.run([&] { as_user.reset(); });
}

TEST(download_task_manager, lets_only_a_folder_wait_that_cannot_be_flushed) {
    download_rig rig;
    rig.store({"one", "two"});
    std::atomic<bool> is_failing = true;
    // The hook gets the descriptor that is about to be flushed and finds its path through /proc.
    // An error number it returns makes the flush fail, so here only the folder "bad" is hit.
    const watched_syncs syncs([&, bad = rig.folder.disk / "bad"](int file) {
        const fs::path path = fs::read_symlink("/proc/self/fd/" + std::to_string(file));
        return is_failing && path == bad ? EIO : 0;
    });
    rig.announce({{"/bad/a", "one"}, {"/bad/lost", "two"}, {"/b", "two"}, {"/same", "one"}});
    rig.start();
    // The two left are those in "/bad". Other files with the same contents must not be held up by
    // them.
    rig.wait_until([&] { return rig.manager().file_count() == 2; });
    EXPECT_TRUE(rig.is_synced("/b"));
    EXPECT_TRUE(rig.is_synced("/same"));
    rig.pass(20'000); // while it is tried again
    EXPECT_FALSE(rig.is_synced("/bad/a"));
    // Both files are on the disk but not recorded. A failed flush means that they may not last.
    EXPECT_THAT(names_on_disk(rig.folder.disk / "bad"), testing::UnorderedElementsAre("a", "lost"));

    rig.run([&] {
        // Lost before its folder could be flushed, so this file has to be brought again, while the
        // other only needs the flush.
        fs::remove(rig.folder.disk / "bad/lost");
        is_failing = false;
    });
    rig.next("downloaded 4");
    EXPECT_TRUE(rig.is_synced("/bad/a"));
    EXPECT_TRUE(rig.is_synced("/bad/lost"));
    EXPECT_THAT(rig.folder.unflushed, testing::Each(testing::Eq(u"/bad")));
}

// The new file has its size and time, and the change detection is the first to see it.
TEST(download_task_manager, keeps_a_correction_of_a_file_that_is_not_recorded_yet) {
    download_rig rig;
    rig.store({"10:00"});
    std::atomic<bool> is_failing = true;
    const watched_syncs syncs([&, root = rig.folder.disk](int file) {
        // Only the flush of the root fails. The photo is thus installed but stays unrecorded.
        return is_failing && fs::read_symlink("/proc/self/fd/" + std::to_string(file)) == root ? EIO : 0;
    });
    rig.announce({{"/photo", "10:00"}});
    rig.start();
    // Once the root is listed as unflushed, the new file is in place and can be replaced by the
    // correction.
    rig.wait_until([&] { return !rig.folder.unflushed.empty(); });
    const scratch_folder outside;
    const fs::path file = rig.folder.disk / "photo", corrected = outside.native() / "photo";
    usleep(20'000); // so that the new file is not as old
    std::ofstream(corrected) << "11:00";
    last_write_time(corrected, last_write_time(file));
    rename(corrected, file);
    // The change detection records the correction before the engine has recorded its own file.
    // When the flush works at last, the engine must not take the correction for the version it
    // installed.
    rig.record("/photo", "11:00");
    if (rig.node("/photo")->local.ctime == 0) GTEST_SKIP() << "the file system tells no birth time";
    is_failing = false;
    rig.next("downloaded");
    const std::vector<std::string> names = rig.folder.names();
    // The photo from the service and the conflict copy with the correction.
    ASSERT_EQ(names.size(), 2);
    EXPECT_EQ(rig.on_disk("/photo") + rig.on_disk('/' + names[1]), "10:0011:00");
}

TEST(download_task_manager, names_a_file_once_that_the_volume_cannot_take) {
    const small_volume volume("tmpfs");
    if (!volume) GTEST_SKIP() << "mounting is not allowed here";
    download_rig rig({}, 20, volume.path(""), volume.native());
    rig.store({"one", "two"});
    rig.download({{"/a", "one"}});
    // Changes the access of the mounted volume without unmounting it, so the files on it stay.
    const auto mount_again = [&](unsigned long access) {
        return mount("", volume.native().c_str(), "", MS_REMOUNT | access, nullptr) == 0;
    };
    ASSERT_TRUE(mount_again(MS_RDONLY));
    // No start is needed: the manager has been running since the first download.
    rig.announce({{"/b", "two"}});
    EXPECT_EQ(rig.next("problem"), "problem /b");
    EXPECT_EQ(rig.icon("/b"), file_state::failed);
    rig.pass(20'000);
    // It has been trying for twenty seconds, but the user is told of the problem once.
    EXPECT_THAT(rig.lines(), IsEmpty());
    ASSERT_TRUE(mount_again(0));
    // Taking the volume for writing again is enough; the path is neither announced nor started
    // anew.
    rig.next("downloaded 1");
    EXPECT_EQ(rig.icon("/b"), file_state::synced);
}

TEST(download_task_manager, waits_for_a_name_that_the_volume_takes_for_another) {
    const small_volume stick("exfat");
    if (!stick) GTEST_SKIP() << "needs root, exfat-fuse and exfatprogs";
    download_rig rig({}, 20, stick.path(""), stick.native());
    rig.store({"one", "two"});
    rig.download({{"/übung", "one"}, {"/ä", {}}, {"/ä/a", "one"}});
    // To the service these are new paths, but exFAT ignores case, so on this volume they name what
    // is already there.
    rig.announce({{"/Übung", "two"}, {"/Ä", {}}, {"/Ä/b", "two"}});
    const std::set<std::string> problems{rig.next("problem"), rig.next("problem"), rig.next("problem")};
    // The set sorts by UTF-8 bytes, where Ä comes before Ü. The file inside the folder is reported
    // on its own.
    EXPECT_THAT(problems, ElementsAre("problem /Ä", "problem /Ä/b", "problem /Übung"));
    // Installing "/Übung" would have replaced this file, and "/Ä/b" would have landed in the
    // folder "ä".
    EXPECT_EQ(rig.on_disk("/übung"), "one");
    EXPECT_EQ(rig.on_disk("/ä/b"), "-");

    fs::remove(stick.native() / "übung");
    fs::remove_all(stick.native() / "ä");
    rig.next("downloaded 3");
    // The names on the disk have the new spelling, so both were made anew and not taken over from
    // the old ones.
    EXPECT_THAT(rig.folder.names(), ElementsAre("Ä", "Übung"));
    EXPECT_TRUE(rig.is_synced("/Übung") && rig.is_synced("/Ä/b"));
}

TEST(download_task_manager, moves_a_folder_aside_with_what_is_the_users_own) {
    download_rig rig;
    fs::create_directory(rig.folder.disk / "a");
    std::ofstream(rig.folder.disk / "a/mine") << "mine";
    rig.record_synced("/a");
    // Recorded as a change that still waits, so the service does not have this file and the folder
    // may not simply be dropped.
    rig.record("/a/mine", "mine");
    rig.store({"new"});
    rig.announce({{"/a", "new"}});
    rig.start();
    EXPECT_EQ(rig.next("look"), "look /a"); // to find that "mine" is gone there
    rig.next("downloaded");
    EXPECT_EQ(rig.on_disk("/a"), "new");
    const std::vector<std::string> names = rig.folder.names();
    ASSERT_EQ(names.size(), 2);
    // The folder was moved as a whole to a conflict name, with the user's file still inside.
    EXPECT_EQ(rig.on_disk('/' + names[1] + "/mine"), "mine");
}

TEST(download_task_manager, installs_a_file_over_a_folder_once_the_removals_below_it_are_applied) {
    download_rig rig;
    fs::create_directory(rig.folder.disk / "a");
    std::ofstream(rig.folder.disk / "a/old") << "old";
    rig.record_synced("/a");
    rig.record_synced("/a/old", "old");
    rig.store({"new"});
    rig.run([&] {
        // The removal is recorded in the state but not yet carried out on the disk.
        const server_entry removal{.path = u"/a/old", .is_removed = true};
        rig.state().store_server_changes({&removal, 1}, 1);
    });
    rig.announce({{"/a", "new"}});
    rig.start();
    rig.wait_until([] { return download_counters.contains(hex_encode(id_of("new")) + "-33101"); });
    rig.pass(15'000);
    // The engine had time to act, yet a folder with a synced file in it may not be replaced before
    // the removal has been applied.
    EXPECT_EQ(rig.on_disk("/a/old"), "old");
    rig.run([&] {
        // Carries the removal out: first the file goes to the kept copies, then the state is told.
        // The other order could leave no node to pass to keep_copy.
        EXPECT_EQ(rig.folder.clearer.keep_copy(*rig.node("/a/old")), clear_result::removed);
        const path_key key = make_path_key(u"/a/old");
        rig.state().store_server_removals({&key, 1});
    });
    rig.next("downloaded 1");
    EXPECT_EQ(rig.on_disk("/a"), "new");
    // The folder was empty in the end, so it left no conflict copy.
    EXPECT_THAT(rig.folder.names(), ElementsAre("a"));
}

TEST(download_task_manager, goes_on_when_a_full_disk_has_room_again) {
    const small_volume volume("tmpfs", 4'000'000);
    if (!volume) GTEST_SKIP() << "mounting is not allowed here";
    download_rig rig({}, 20, volume.path(""), volume.native());
    const std::string large(1'500'000, 'x');
    rig.store({large});
    // Leaves about 2,000,000 bytes. The first large file of 1,500,000 fits, but its copy for the
    // second path does not.
    std::ofstream(volume.native() / "big") << std::string(2'000'000, 'b');
    const std::vector<download_rig::version> versions{{"/a", large}, {"/b", large}, {"/small", ""}};
    rig.announce(versions);
    rig.start();
    rig.next("full"); // for the copy
    rig.pass(20'000);
    // Without this file, both large ones take 3,000,000 of the 4,000,000 bytes.
    fs::remove(volume.native() / "big");
    rig.next("cleared");
    rig.next("downloaded 3");
    for (const auto& [path, content] : versions) EXPECT_TRUE(rig.on_disk(path) == content) << path;

    // Together with the two large files this takes 3,900,000 bytes, too many for another 800,000.
    std::ofstream(volume.native() / "big") << std::string(900'000, 'b');
    rig.store({std::string(800'000, 'y')});
    rig.announce({{"/y", std::string(800'000, 'y')}});
    rig.next("full"); // for the download
    fs::remove(volume.native() / "big");
    rig.next("downloaded 1");
}

// Makes the folder "/in the way". Nothing is installed there until its file is removed, as the service asks.
void put_folder_in_the_way(download_rig& rig) {
    fs::create_directory(rig.folder.disk / "in the way");
    std::ofstream(rig.folder.disk / "in the way/file") << "old";
    rig.record_synced("/in the way");
    rig.record_synced("/in the way/file", "old");
    rig.run([&] {
        const server_entry removal{.path = u"/in the way/file", .is_removed = true};
        rig.state().store_server_changes({&removal, 1}, 1);
    });
}

// As when somebody has renamed a large folder elsewhere. What is not moved must stay among the kept copies.
TEST(download_task_manager, moves_kept_copies_that_the_disk_cannot_hold_twice) {
    const small_volume volume("tmpfs", 10'000'000);
    if (!volume) GTEST_SKIP() << "mounting is not allowed here";
    download_rig rig({}, 20, volume.path(""), volume.native());
    // The lengths differ by a byte so that the kept copies can be told apart by size as well as by
    // content.
    const std::map<std::string, std::string> contents{{"wanted", std::string(2'000'000, 'w')},
                                                      {"cancelled", std::string(2'000'001, 'c')},
                                                      {"damaged", std::string(2'000'002, 'd')}};
    for (const auto& [name, content] : contents) {
        std::ofstream(rig.folder.disk / name) << content;
        rig.record_synced('/' + name, content);
        rig.run([&] {
            EXPECT_EQ(rig.folder.clearer.keep_copy(*rig.node('/' + name)), clear_result::removed);
            // The key is copied, because the node may go with the removal.
            const path_key key = rig.node('/' + name)->key;
            rig.state().store_server_removals({&key, 1});
        });
    }
    // Overwrites the first byte in place. The size stays the same, so only hashing shows the
    // damage.
    for (const fs::path& kept : rig.folder.kept())
        if (kept.filename().string().ends_with("damaged"))
            std::fstream(kept, std::ios::in | std::ios::out | std::ios::binary) << 'D';
    // With three copies of about 2,000,000 bytes this fills some 8,500,000 of 10,000,000. None of
    // them can be copied in what is left, so a wanted one must be moved.
    std::ofstream(volume.native() / "~$filler") << std::string(2'500'000, 'f');

    put_folder_in_the_way(rig); // which keeps the second one waiting
    rig.store({"none of these"});
    rig.announce({{"/new/1", contents.at("wanted")},
                  {"/in the way", contents.at("cancelled")},
                  {"/new/3", contents.at("damaged")}});
    rig.start();
    for (const char* const name : {"wanted", "cancelled"})
        rig.wait_until([&, id = id_of(contents.at(name))] {
            return download_counters.contains(hex_encode(id) + "-33101");
        });
    // The folder in the way holds up one path, and the damaged copy cannot serve the other, whose
    // content the service lacks.
    rig.wait_until([&] { return rig.manager().file_count() == 2; });
    EXPECT_TRUE(rig.is_synced("/new/1"));
    EXPECT_TRUE(rig.on_disk("/new/1") == contents.at("wanted"));
    rig.pass(10'000);
    rig.run([&] {
        // After the cancellation nothing wants these contents, but the copies must still be among
        // the kept ones.
        for (const char16_t* const path : {u"/in the way", u"/new/3"})
            rig.manager().cancel_path(make_path_key(path));
    });
    rig.pass(10'000);
    std::vector<std::string> left;
    // Cuts off the 41 characters before the file's own name, the last of which is an underscore.
    for (const fs::path& kept : rig.folder.kept()) left.push_back(kept.filename().string().substr(41));
    EXPECT_THAT(left, testing::UnorderedElementsAre("cancelled", "damaged"));
}

// As when somebody has renamed an album elsewhere, and has the same photo in other places too.
TEST(download_task_manager, moves_all_equal_files_where_the_disk_lacks_room_for_copies) {
    const small_volume volume("tmpfs", 10'000'000);
    if (!volume) GTEST_SKIP() << "mounting is not allowed here";
    download_rig rig({}, 20, volume.path(""), volume.native());
    const std::string photo(200'000, 'p');
    const auto add = [&](const std::string& name) {
        std::ofstream(rig.folder.disk / name) << photo;
        rig.record_synced('/' + name, photo);
    };
    std::vector<std::string> old_names;
    std::vector<download_rig::version> album;
    for (int number = 0; number < 20; ++number) {
        add(old_names.emplace_back("old" + std::to_string(number)));
        album.push_back({"/album/" + std::to_string(number), photo});
    }
    // These three have the same content but are not being removed. They may be copied but not
    // moved.
    for (const char* const twin : {"a twin", "twin", "z"}) add(twin);
    // The 23 photos take 4,600,000 bytes, and with the filler 8,600,000 of 10,000,000 are in use.
    // Twenty more copies would need another 4,000,000.
    std::ofstream(volume.native() / "~$filler") << std::string(4'000'000, 'f'); // leaves room for one copy

    std::vector<server_entry> removals;
    for (const std::string& name : old_names)
        removals.push_back({.path = platform::to_utf16('/' + name), .is_removed = true});
    // The state hears of the removals before the album is announced, so the manager can know that
    // these files are about to become kept copies.
    rig.run([&] { rig.state().store_server_changes(removals, 1); });
    rig.store({"none of these"});
    rig.announce(album);
    rig.start();
    // None of the removals has been applied yet, and the album has to cope with waiting for them.
    rig.pass(10'000);
    rig.run([&] {
        for (const std::string& name : old_names) {
            const path_key key = rig.node('/' + name)->key;
            // Each old photo becomes a kept copy, which can then be moved into the album without
            // taking more room.
            EXPECT_EQ(rig.folder.clearer.keep_copy(*rig.node('/' + name)), clear_result::removed);
            rig.state().store_server_removals({&key, 1});
        }
    });
    rig.next("downloaded 20");
    for (const auto& [path, content] : album) EXPECT_TRUE(rig.on_disk(path) == content) << path;
    EXPECT_THAT(rig.folder.names(), ElementsAre("a twin", "album", "twin", "z", "~$filler"));
    // Of the twenty kept copies at most two are left, so nearly all of the album was made by
    // moving.
    EXPECT_LE(rig.folder.kept().size(), 2);
    EXPECT_EQ(rig.downloads(), 0);
}

TEST(download_task_manager, copies_a_kept_copy_that_a_program_writes_to) {
    const small_volume volume("tmpfs", 10'000'000);
    if (!volume) GTEST_SKIP() << "mounting is not allowed here";
    download_rig rig({}, 20, volume.path(""), volume.native());
    // Two of them take 9,800,000 of 10,000,000 bytes, which leaves 200,000 where a tenth would be
    // 1,000,000.
    const std::string content(4'900'000, 'x'); // twice that fits, but leaves less than a tenth
    std::ofstream(rig.folder.disk / "old") << content;
    rig.record_synced("/old", content);
    rig.run([&] { EXPECT_EQ(rig.folder.clearer.keep_copy(*rig.node("/old")), clear_result::removed); });
    ASSERT_EQ(rig.folder.kept().size(), 1);
    // A program that still has the file open would go on writing to it after a move, and so change
    // the newly installed file.
    std::ofstream program(rig.folder.kept()[0], std::ios::app);
    rig.store({"none of these"});
    rig.download({{"/new", content}});
    // Written after the installation. It lands in the kept copy, and "/new" must not have changed.
    program << "more" << std::flush;
    EXPECT_TRUE(rig.on_disk("/new") == content);
    EXPECT_EQ(rig.folder.kept().size(), 1);
    EXPECT_EQ(rig.downloads(), 0);
}

// Without the refusal, the path would wait for eight minutes until the old one is removed.
TEST(download_task_manager, copies_what_the_system_does_not_let_it_remove) {
    const small_volume volume("tmpfs", 10'000'000);
    if (!volume) GTEST_SKIP() << "mounting is not allowed here";
    // The engine's time runs at its real speed here, so a needless wait would last just as long in
    // the test.
    download_rig rig({}, 1, volume.path(""), volume.native());
    const std::string content(4'900'000, 'x'); // twice that fits, but leaves less than a tenth
    std::ofstream(rig.folder.disk / "old") << content;
    rig.record_synced("/old", content);
    rig.run([&] {
        const server_entry removal{.path = u"/old", .is_removed = true};
        rig.state().store_server_changes({&removal, 1}, 1);
        // The old file will not become a kept copy, so there is nothing to move. The manager has
        // to copy it despite the little room.
        rig.state().set_removal_refused(make_path_key(u"/old"));
    });
    rig.store({"none of these"});
    rig.download({{"/new", content}});
    EXPECT_TRUE(rig.on_disk("/new") == content);
    EXPECT_EQ(rig.downloads(), 0);
}

TEST(download_task_manager, shares_one_kept_copy_on_a_disk_without_room_for_another) {
    const small_volume volume("tmpfs", 4'000'000);
    if (!volume) GTEST_SKIP() << "mounting is not allowed here";
    download_rig rig({}, 20, volume.path(""), volume.native());
    const std::string film(1'900'000, 'f');
    std::ofstream(rig.folder.disk / "film") << film;
    rig.record_synced("/film", film);
    rig.run([&] { EXPECT_EQ(rig.folder.clearer.keep_copy(*rig.node("/film")), clear_result::removed); });
    // The film and the filler take 2,900,000 of 4,000,000 bytes. The remaining 1,100,000 cannot
    // hold a second film, so the kept copy itself must be used up.
    std::ofstream(volume.native() / "~$filler") << std::string(1'000'000, 'f');
    rig.store({"another"});
    rig.announce({{"/1", film}, {"/2", film}});
    rig.start();
    rig.next("full"); // for the second, which copies the first
    rig.run([&] { EXPECT_EQ(rig.manager().file_count(), 1); });
    // Frees enough for the second film: one of 1,900,000 bytes leaves 2,100,000.
    fs::remove(volume.native() / "~$filler");
    rig.next("downloaded 2");
    EXPECT_TRUE(rig.on_disk("/1") == film && rig.on_disk("/2") == film);
    EXPECT_EQ(rig.downloads(), 0);
}

// The first path keeps what it has downloaded until something is removed there, which may take long.
TEST(download_task_manager, moves_a_kept_copy_while_another_path_waits_with_its_download) {
    const small_volume volume("tmpfs", 10'000'000);
    if (!volume) GTEST_SKIP() << "mounting is not allowed here";
    download_rig rig({}, 20, volume.path(""), volume.native());
    put_folder_in_the_way(rig);
    const std::string film(2'000'000, 'f');
    rig.store({film});
    rig.announce({{"/in the way", film}});
    rig.start();
    rig.wait_until([&] { return download_counters.contains(hex_encode(id_of(film)) + "-33101"); });

    // The same content is now here twice: as the download that waits for the folder, and as a file
    // that becomes a kept copy.
    std::ofstream(rig.folder.disk / "film") << film;
    rig.record_synced("/film", film);
    rig.run([&] { EXPECT_EQ(rig.folder.clearer.keep_copy(*rig.node("/film")), clear_result::removed); });
    // The download, the kept copy and this filler take about 8,000,000 of 10,000,000 bytes, so
    // another copy would use up the rest.
    std::ofstream(volume.native() / "~$filler") << std::string(4'000'000, 'f');
    rig.announce({{"/new", film}});
    // A "downloaded" line would not come yet, because the other path still waits.
    rig.next("cancelled /new"); // so it is recorded
    EXPECT_TRUE(rig.on_disk("/new") == film);
    EXPECT_EQ(rig.on_disk("/in the way"), "/");
}

TEST(download_task_manager, tells_once_of_a_file_that_does_not_fit_and_brings_the_others) {
    const small_volume volume("tmpfs", 4'000'000);
    if (!volume) GTEST_SKIP() << "mounting is not allowed here";
    download_rig rig({}, 20, volume.path(""), volume.native());
    // Either film is larger than the whole volume, so no clearing up could make it fit.
    const std::vector<std::string> films{std::string(5'000'000, 'x'), std::string(5'000'001, 'y')};
    rig.store({films[0], films[1], "1", "2", "3"});
    rig.announce({{"/film", films[0]}});
    rig.start();
    rig.next("full");
    for (const std::string letter : {"1", "2", "3"}) {
        rig.announce({{"/" + letter, letter}});
        // The one left is the film. The small files must get through although the disk was
        // reported as full.
        rig.wait_until([&] { return rig.manager().file_count() == 1; });
        EXPECT_EQ(rig.on_disk("/" + letter), letter);
        rig.pass(10'000);
    }
    rig.run([&] { rig.manager().cancel_path(rig.node("/film")->key); });
    rig.announce({{"/film", films[1]}}); // the service's next version
    rig.pass(20'000);
    // The new version does not fit either. The user has been told already, so neither the change
    // of version nor the repeated attempts may bring another line.
    EXPECT_THAT(rig.lines(), Not(testing::Contains(testing::AnyOf("full", "cleared"))));

    // The film is removed on the service, while another file still waits for something else.
    std::ofstream(rig.folder.disk / "unhashed") << "mine";
    // Recorded without a hash, and "mine" is as long as "hers". The manager cannot tell yet
    // whether the two are the same, so this path waits.
    rig.record("/unhashed");
    rig.announce({{"/unhashed", "hers"}});
    rig.wait_until([&] { return rig.manager().is_blocked(); });
    rig.run([&] {
        const server_entry removal{.path = u"/film", .is_removed = true};
        rig.state().store_server_changes({&removal, 1}, 1);
        rig.manager().cancel_path(make_path_key(u"/film"));
    });
    // The disk counts as cleared as soon as the film is gone, though "/unhashed" still waits.
    rig.next("cleared");
    rig.run([&] { EXPECT_FALSE(rig.manager().is_blocked()); });
}

// The old address may be somebody else's by now, and a download's URL holds the session's id.
TEST(download_task_manager, asks_a_service_that_has_moved_at_its_new_address) {
    const nginx_server old_address;
    old_address.files().write("sample", "one");
    download_rig rig;
    rig.use_server(old_address.url("sample?"));
    // Announced before there is a session. Nothing is fetched until the download below starts the
    // manager.
    rig.announce({{"/before the log-in", "one"}});
    rig.store({"one", "two"});
    // The upload has set the address to that of its session, so the old one is set again for the
    // next announcement.
    rig.use_server(old_address.url("sample?"));
    // Announces "/a" as left over from an earlier run, whose address may be out of date. The
    // session's own server has to be asked instead.
    rig.run([&] { rig.is_left_over = true; });
    rig.download({{"/a", "two"}});
    // The log shows any request, so an empty one proves that no URL with the session's id went to
    // the old address.
    EXPECT_THAT(old_address.access_log(), IsEmpty());

    // What the session's server lacks may still be where the service has said.
    old_address.files().write("sample", "elsewhere");
    // The session's server does not have this content, so only now is the announced address asked.
    rig.download({{"/b", "elsewhere"}});
    EXPECT_EQ(rig.on_disk("/b"), "elsewhere");

    // An address that the service has named in this run is tried first.
    rig.use_server("http://127.0.0.1:1/f?");
    rig.run([&] { rig.is_left_over = false; });
    rig.download({{"/c", "two"}});
    EXPECT_EQ(rig.on_disk("/c"), "two");
}

TEST(download_task_manager, asks_why_a_download_stalls_and_tries_again) {
    download_rig rig("--switch 'download delay 5000 x1'");
    rig.store({"one"});
    rig.announce({{"/a", "one"}});
    rig.start();
    rig.next("downloaded");
    EXPECT_EQ(rig.on_disk("/a"), "one");
    // Only the beginning of the counter's name is compared, since the rest of it may vary.
    const std::string stalled = hex_encode(id_of("one")) + "-331_3";
    // The counter may come later than the finished download, so the test waits for it.
    rig.wait_until([&] {
        return std::ranges::any_of(download_counters,
                                   [&](const auto& entry) { return entry.first.starts_with(stalled); });
    });
}

TEST(download_task_manager, tells_when_the_file_server_is_gone) {
    download_rig rig;
    rig.store({"one"});
    // Replaces the session of the upload. The announced address is the same one, so there is no
    // second server to fall back on.
    rig.run([&] { rig.manager().set_session(1, "session", "http://127.0.0.1:1/f?"); });
    rig.use_server("http://127.0.0.1:1/f?");
    rig.announce({{"/a", "one"}});
    rig.start();
    rig.next("server lost");
}

TEST(download_task_manager, goes_on_over_another_proxy_once_the_user_has_set_one) {
    const microsocks_server proxy;
    // The delay is so long that the first attempt cannot be what completes the download.
    download_rig rig("--switch 'download delay 1000000 x1'");
    rig.store({"one"});
    rig.announce({{"/a", "one"}});
    // Sets the proxy after the first download has started without it. The manager has to notice
    // the change and begin again.
    rig.on_download = [&] {
        rig.proxy().apply({plugin_support::SOCKS5_PROXY, "127.0.0.1", proxy.port(), proxy_server::user,
                           proxy_server::password},
                          /*use_system=*/0);
    };
    rig.start();
    rig.next("downloaded");
    EXPECT_THAT(proxy.log(), HasSubstr("connected to 127.0.0.1"));
    rig.run([&] { // it did not wait until the first attempt had stalled
        for (const auto& [name, count] : download_counters) EXPECT_THAT(name, Not(HasSubstr("-331_3")));
    });
}

TEST(download_task_manager, pauses_and_drops_what_the_service_has_changed_again) {
    download_rig rig;
    rig.store({"one", "two"});
    rig.announce({{"/a", "one"}, {"/b", "one"}, {"/c", "one"}});
    // Pauses while the download is under way, so the content may not be installed afterwards.
    rig.on_download = [&] { rig.manager().pause(); };
    rig.start();
    rig.wait_until([&] { return rig.downloads() == 1; });
    rig.pass(10'000);
    EXPECT_THAT(rig.folder.names(), IsEmpty());
    // Three paths want the same content, and the pause must not lead to a second attempt at it.
    EXPECT_EQ(rig.downloads(), 1);

    // Its name begins like those of the engine's temporaries, and it lies in the engine's own
    // folder, but it must outlive the clean-up.
    std::ofstream(rig.folder.disk / ".norvek.cache/copy of a letter") << "the user's";
    rig.run([&] { rig.manager().cancel_path(rig.node("/a")->key); });
    // Takes the place of the version that "/b" was waiting for, so only "/c" still wants the first
    // content.
    rig.announce({{"/b", "two"}});
    // Ends the pause. The cancelled "/a" must not come back with it.
    rig.start();
    rig.next("downloaded 2");
    EXPECT_EQ(rig.on_disk("/a") + rig.on_disk("/b") + rig.on_disk("/c"), "-twoone");
    // Nothing of its own stays in the engine's folder.
    const std::filesystem::path cache = rig.folder.disk / ".norvek.cache";
    while (names_on_disk(cache).size() > 1) rig.pass(1000);
    EXPECT_THAT(names_on_disk(cache), testing::ElementsAre("copy of a letter"));
}

} // namespace
} // namespace halvesta
