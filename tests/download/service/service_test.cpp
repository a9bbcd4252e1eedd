/*
 * Asks the download service which URLs it takes, how it names files, and when it reports,
 * continues, edits or deletes what an unfinished download left behind. Most tests first leave such
 * remains in the scratch folder, a data file ending in .vq and a progress file ending in .vq.cfg,
 * and then pass the service the path without these endings. A second fixture plants the bytes of a
 * real progress file beside files that belong to no task, and checks that those survive. The last
 * test gets the service from the module itself instead of from the fixture's client.
 */
#include "download/service/download_fixture.h"
#include "plugin_support/com/string_setter.h"

namespace ferrant {
namespace {

using plugin_support::CStringSetter;
using plugin_support::STRING_EX;
using testing::ElementsAre;
using testing::IsEmpty;
using testing::UnorderedElementsAre;

class download_service : public download_fixture {
protected:
    HRESULT check(const std::string& name) { return service.CheckTaskFiles(STRING_EX(folder.path(name))); }
    HRESULT remove(const std::string& name) { return service.DeleteTaskFiles(STRING_EX(folder.path(name))); }

    IP2sp& service = client.service();
};

TEST_F(download_service, creates_tasks_only_for_urls_that_it_can_serve) {
    // Each row has a URL, a folder and the expected result. The URL is judged before the folder: a
    // good URL with an empty folder gives E_INVALIDARG, but "no url" with an empty folder gives
    // E_FAIL. The scheme counts in either case, as HTTPS shows.
    const std::tuple<const char*, const char*, HRESULT> cases[] = {
        {"http://127.0.0.1/a", "C:\\", S_OK},
        {"HTTPS://127.0.0.1/a", "C:\\", S_OK},
        {"ftp://127.0.0.1/a", "C:\\", S_OK},
        {"ftps://127.0.0.1/a", "C:\\", S_OK},
        {"http://127.0.0.1/a", "", E_INVALIDARG},
        {"", "C:\\", E_FAIL},
        {"no url", "", E_FAIL},
        {"peer://127.0.0.1/a", "C:\\", E_FAIL},
        {"mms://127.0.0.1/a", "C:\\", E_FAIL},
        {"RTSP://127.0.0.1/a", "C:\\", E_FAIL},
    };
    for (const auto& [url, to, result] : cases) {
        com_ptr<IP2spTask> task;
        EXPECT_EQ(service.CreateTask(STRING_EX(url), STRING_EX("no url"), {}, STRING_EX(to), {}, task.out()),
                  result)
            << url;
        // The pointer is new for each row, so this also shows that a failed call hands out no
        // task.
        EXPECT_EQ(bool(task), result == S_OK) << url;
    }
}

TEST_F(download_service, names_a_file_after_its_url_unless_a_name_is_given) {
    server.files().write("a b.zip", content);
    // The empty name leaves the choice to the URL: the query is dropped and %20 becomes a space,
    // so "a%20b.zip?x=1" gives "a b.zip".
    const com_ptr<IP2spTask6> task = client.open({server.url("a%20b.zip?x=1"), folder.path(""), "", false});
    EXPECT_EQ(client.run(task), EXIT_COMPLETED);
    EXPECT_STREQ(info_of(*task).name, "a b.zip");
    EXPECT_TRUE(has_arrived("a b.zip"));
}

TEST_F(download_service, takes_no_folder_from_a_url) {
    // Separators and dots come both plain and encoded: "..%2F..%2Fa" decodes to "../../a", which
    // would climb two folders if it were used as it is.
    for (const std::string name : {"..%2F..%2Fa", "..%5C..%5Ca", "..\\a", "%2E%2E"}) {
        const std::string path = path_of(*client.open({server.url(name), folder.path(""), ""}));
        // Cuts the folder off the full path. What is left must be a bare name, without a separator
        // of either kind, and not the parent folder.
        const std::string taken = path.substr(folder.path("").size());
        EXPECT_EQ(taken.find_first_of("/\\"), taken.npos) << taken;
        EXPECT_NE(taken, "..");
    }
}

TEST_F(download_service, continues_a_task_only_if_both_of_its_files_are_there) {
    com_ptr<IP2spTask> task;
    const auto continue_task = [&] {
        return service.ContinueTask(STRING_EX(order().url), {}, {}, STRING_EX(folder.path("")),
                                    STRING_EX("file"), task.out());
    };
    // S_FALSE means that there is nothing to continue, S_OK that the files fit together, and
    // E_FAIL that the progress file is there but unreadable.
    EXPECT_EQ(check("file"), S_FALSE);
    EXPECT_EQ(continue_task(), E_FAIL);
    leave_unfinished(order());
    EXPECT_EQ(check("file"), S_OK);
    EXPECT_EQ(continue_task(), S_OK);
    EXPECT_EQ(info_of(*task).file_size, content.size());
    // Lets go of the task before its files are changed on disk.
    task = nullptr;

    std::filesystem::remove(folder.native() / "file.vq");
    EXPECT_EQ(check("file"), S_FALSE);
    EXPECT_EQ(continue_task(), E_FAIL);
    folder.write("file.vq.part1");
    // One part alone does not count as data; the first and second together do.
    EXPECT_EQ(check("file"), S_FALSE);
    folder.write("file.vq.part2"); // a stream in parts
    EXPECT_EQ(check("file"), S_OK);
    // The parts are still there, so the new result comes from the progress file alone.
    folder.write("file.vq.cfg", "damaged");
    EXPECT_EQ(check("file"), E_FAIL);
    EXPECT_EQ(service.CheckTaskFiles({0, nullptr}), E_INVALIDARG);
}

TEST_F(download_service, finds_the_files_of_a_name_that_was_cut_and_not_those_of_a_similar_one) {
    // The name has 255 characters, the usual limit of a file system, which leaves no room for
    // ".vq.cfg". The two names differ only in character 251, so a plain cut would make them the
    // same.
    const std::string name = std::string(250, 'n') + "1.txt";
    leave_unfinished(order(name));
    EXPECT_EQ(check(std::string(250, 'n') + "2.txt"), S_FALSE);
    EXPECT_EQ(check(name), S_OK);
    EXPECT_EQ(client.run(client.open(order(name))), EXIT_COMPLETED);
    // A single file is left, so the second run used up the remains instead of downloading beside
    // them.
    EXPECT_EQ(names_on_disk(folder.native()).size(), 1u);
}

TEST_F(download_service, continues_a_numbered_download_under_its_real_name) {
    // The name is taken, so the download goes on as "a(1).txt" and its remains carry that name.
    // Asking for "a.txt" must not find them.
    folder.write("a.txt", "taken");
    leave_unfinished(order("a.txt"));
    EXPECT_EQ(check("a.txt"), S_FALSE);
    EXPECT_EQ(check("a(1).txt"), S_OK);
    const com_ptr<IP2spTask6> task = client.open(order("a(1).txt"));
    EXPECT_EQ(client.run(task), EXIT_COMPLETED);
    EXPECT_EQ(path_of(*task), folder.path("a(1).txt"));
    EXPECT_TRUE(has_arrived("a(1).txt"));
}

TEST_F(download_service, reads_and_replaces_the_urls_of_a_progress_file) {
    const std::string path = folder.path("file");
    // Joins the URL and the referrer with a space. Without a referrer the result therefore ends in
    // a space, as the first successful comparison expects.
    const auto urls = [&] {
        std::string url, referrer;
        CStringSetter url_setter(&url), referrer_setter(&referrer);
        return service.GetTaskUrls(STRING_EX(path), &url_setter, &referrer_setter) == S_OK
                   ? url + ' ' + referrer
                   : "failed";
    };
    EXPECT_EQ(urls(), "failed");
    EXPECT_EQ(service.SetTaskUrls(STRING_EX(path), STRING_EX("http://a/"), {}), E_FAIL);
    leave_unfinished(order());
    EXPECT_EQ(urls(), order().url + ' ');
    EXPECT_EQ(service.SetTaskUrls(STRING_EX(path), STRING_EX("http://a/"), STRING_EX("http://b/")), S_OK);
    const std::string too_long = "http://a/" + std::string(2048, 'a');
    EXPECT_EQ(service.SetTaskUrls(STRING_EX(path), STRING_EX(too_long), {}), E_INVALIDARG);
    EXPECT_EQ(service.SetTaskUrls(STRING_EX(path), STRING_EX("http://a/"), STRING_EX(too_long)),
              E_INVALIDARG);
    // Neither refused call changed anything. The second had a good URL and only its referrer was
    // too long, yet the old referrer is still there.
    EXPECT_EQ(urls(), "http://a/ http://b/");
    // The progress file now names other URLs, but the order brings its own and the download still
    // completes.
    EXPECT_EQ(client.run(client.open(order())), EXIT_COMPLETED);
    EXPECT_TRUE(has_arrived());
}

TEST_F(download_service, deletes_the_files_of_a_task_unless_it_runs) {
    EXPECT_EQ(remove("file"), E_FAIL);
    const com_ptr<IP2spTask6> task = start_slow_task(order());
    // A refusal must also leave both files of the running task in place, which the count below
    // checks.
    EXPECT_EQ(remove("file"), E_FAIL);
    EXPECT_EQ(names_on_disk(folder.native()).size(), 2u);
    task->Stop();
    EXPECT_EQ(remove("file"), S_OK);
    EXPECT_THAT(names_on_disk(folder.native()), IsEmpty());
}

// What lies beside a progress file need not be a task's.
class files_of_the_user : public download_service {
protected:
    // Takes the bytes of a real progress file, then deletes the remains so that each test begins
    // with an empty folder.
    files_of_the_user() {
        leave_unfinished(order());
        progress = content_on_disk(folder.native() / "file.vq.cfg");
        EXPECT_EQ(remove("file"), S_OK);
    }

    // Changes one byte in a copy, so the stored bytes stay good for the next call.
    std::string progress_with(std::size_t offset, char value) const {
        return std::string(progress).replace(offset, 1, 1, value);
    }

    // Offsets into the progress file of the bytes that the tests change. They must follow any
    // change of its format.
    static constexpr std::size_t version_top_offset = 4, temp_suffix_offset = 15;
    std::string progress;
};

TEST_F(files_of_the_user, are_kept_if_the_progress_file_cannot_be_read) {
    folder.write("a");
    // Makes "a.vq" a folder, in the very place where a task would have its data file.
    folder.write("a.vq/letter");
    for (const std::string& unreadable : {std::string("notes"), progress_with(version_top_offset, 1)}) {
        folder.write("a.vq.cfg", unreadable);
        EXPECT_EQ(check("a"), E_FAIL);
        EXPECT_EQ(remove("a"), E_FAIL);
        EXPECT_THAT(names_on_disk(folder.native()), UnorderedElementsAre("a", "a.vq", "a.vq.cfg"));
    }
}

TEST_F(files_of_the_user, are_no_data_as_a_folder_or_link_without_the_temp_suffix) {
    folder.write("photos/one");
    // With this byte at 0 the data is expected under the plain name, so "photos" itself is looked
    // at and not "photos.vq".
    folder.write("photos.vq.cfg", progress_with(temp_suffix_offset, 0));
    // This one belongs to the path with a trailing separator, where the ending follows the
    // separator directly.
    folder.write("photos/.vq.cfg", progress_with(temp_suffix_offset, 0));
    folder.write("link.vq.cfg", progress_with(temp_suffix_offset, 0));
    std::filesystem::create_symlink("photos/one", folder.native() / "link");
    for (const std::string name : {"photos", "photos\\", "link"}) {
        EXPECT_EQ(check(name), S_FALSE);
        // Deleting succeeds but takes only the progress files: the folder, its content and the
        // link remain.
        EXPECT_EQ(remove(name), S_OK);
    }
    EXPECT_THAT(names_on_disk(folder.native()), UnorderedElementsAre("photos", "link"));
    EXPECT_THAT(names_on_disk(folder.native() / "photos"), ElementsAre("one"));
}

TEST_F(files_of_the_user, are_not_continued_through_a_link) {
    folder.write("letter", "dear");
    folder.write("a.vq.cfg", progress);
    // The link stands where the data file should be. Writing through it would overwrite the
    // letter.
    std::filesystem::create_symlink("letter", folder.native() / "a.vq");
    EXPECT_EQ(client.run(client.open(order("a"))), EXIT_COMPLETED);
    EXPECT_EQ(remove("a"), S_OK);
    EXPECT_TRUE(content_on_disk(folder.native() / "letter") == "dear");
}

TEST_F(files_of_the_user, do_not_match_a_name_with_wildcards) {
    // Read as a pattern, "*" and "?" would both fit the "a" of these names.
    for (const char* name : {"a.vq.1", "a.vq.2", "a.vq"}) folder.write(name);
    for (const std::string name : {"*", "?"}) {
        folder.write(name + ".vq.cfg", progress);
        EXPECT_EQ(check(name), S_FALSE);
        // The result does not matter here, only that the files below survive.
        remove(name);
    }
    EXPECT_THAT(names_on_disk(folder.native()), testing::IsSupersetOf({"a.vq.1", "a.vq.2", "a.vq"}));
}

TEST(download_manager, is_loaded_by_the_first_request_for_its_service) {
    const plugin_support::module_object<IDownloadLib> host("Pindrel.dll", CLSID_DownloadLib);
    ASSERT_EQ(host->Init({}), S_OK);
    com_ptr<IP2sp> service;
    EXPECT_EQ(host->QueryObject(IP2sp::iid, service.out_void()), S_OK);
    EXPECT_TRUE(service.as<IP2sp2>());
    // The service is released before the module that it came from is shut down.
    service = nullptr;
    host->Uninit();
}

} // namespace
} // namespace ferrant
