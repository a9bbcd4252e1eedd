#include "download/service/download_fixture.h"
#include "plugin_support/com/string_setter.h"

namespace ferrant {
namespace {

using plugin_support::CStringSetter;
using plugin_support::STRING_EX;
using testing::IsEmpty;

class download_service : public download_fixture {
protected:
    HRESULT check(const std::string& name) { return service.CheckTaskFiles(STRING_EX(folder.path(name))); }
    HRESULT remove(const std::string& name) { return service.DeleteTaskFiles(STRING_EX(folder.path(name))); }

    IP2sp& service = client.service();
};

TEST_F(download_service, creates_tasks_only_for_urls_that_it_can_serve) {
    const std::tuple<const char*, const char*, HRESULT> cases[] = {
        {"http://127.0.0.1/a", "C:\\", S_OK},
        {"HTTPS://127.0.0.1/a", "C:\\", S_OK},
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
        EXPECT_EQ(bool(task), result == S_OK) << url;
    }
}

TEST_F(download_service, names_a_file_after_its_url_unless_a_name_is_given) {
    server.files().write("a b.zip", content);
    const com_ptr<IP2spTask6> task = client.open({server.url("a%20b.zip?x=1"), folder.path(""), "", false});
    EXPECT_EQ(client.run(task), EXIT_COMPLETED);
    EXPECT_STREQ(info_of(*task).name, "a b.zip");
    EXPECT_TRUE(has_arrived("a b.zip"));
}

TEST_F(download_service, continues_a_task_only_if_both_of_its_files_are_there) {
    com_ptr<IP2spTask> task;
    const auto continue_task = [&] {
        return service.ContinueTask(STRING_EX(order().url), {}, {}, STRING_EX(folder.path("")),
                                    STRING_EX("file"), task.out());
    };
    EXPECT_EQ(check("file"), S_FALSE);
    EXPECT_EQ(continue_task(), E_FAIL);
    leave_unfinished(order());
    EXPECT_EQ(check("file"), S_OK);
    EXPECT_EQ(continue_task(), S_OK);
    EXPECT_EQ(info_of(*task).file_size, content.size());
    task = nullptr;

    std::filesystem::remove(folder.native() / "file.vq");
    EXPECT_EQ(check("file"), S_FALSE);
    EXPECT_EQ(continue_task(), E_FAIL);
    folder.write("file.vq.part1");
    EXPECT_EQ(check("file"), S_FALSE);
    folder.write("file.vq.part2"); // a stream in parts
    EXPECT_EQ(check("file"), S_OK);
    folder.write("file.vq.cfg", "damaged");
    EXPECT_EQ(check("file"), E_FAIL);
    EXPECT_EQ(service.CheckTaskFiles({0, nullptr}), E_INVALIDARG);
}

TEST_F(download_service, finds_the_files_of_a_name_that_was_cut_and_not_those_of_a_similar_one) {
    const std::string name = std::string(250, 'n') + "1.txt";
    leave_unfinished(order(name));
    EXPECT_EQ(check(std::string(250, 'n') + "2.txt"), S_FALSE);
    EXPECT_EQ(check(name), S_OK);
    EXPECT_EQ(client.run(client.open(order(name))), EXIT_COMPLETED);
    EXPECT_EQ(names_on_disk(folder.native()).size(), 1u);
}

TEST_F(download_service, continues_a_numbered_download_under_its_real_name) {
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
    EXPECT_EQ(urls(), "http://a/ http://b/");
    EXPECT_EQ(client.run(client.open(order())), EXIT_COMPLETED);
    EXPECT_TRUE(has_arrived());
}

TEST_F(download_service, deletes_the_files_of_a_task_unless_it_runs) {
    EXPECT_EQ(remove("file"), E_FAIL);
    const com_ptr<IP2spTask6> task = start_slow_task(order());
    EXPECT_EQ(remove("file"), E_FAIL);
    EXPECT_EQ(names_on_disk(folder.native()).size(), 2u);
    task->Stop();
    EXPECT_EQ(remove("file"), S_OK);
    EXPECT_THAT(names_on_disk(folder.native()), IsEmpty());
}

TEST(download_manager, is_loaded_by_the_first_request_for_its_service) {
    const plugin_support::module_object<IDownloadLib> host("Pindrel.dll", CLSID_DownloadLib);
    ASSERT_EQ(host->Init({}), S_OK);
    com_ptr<IP2sp> service;
    EXPECT_EQ(host->QueryObject(IP2sp::iid, service.out_void()), S_OK);
    EXPECT_TRUE(service.as<IP2sp2>());
    service = nullptr;
    host->Uninit();
}

} // namespace
} // namespace ferrant
