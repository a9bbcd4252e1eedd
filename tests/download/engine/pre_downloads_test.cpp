// Downloads that begin before they have a folder.
#include "download/engine/engine_fixture.h"

namespace ferrant {
namespace {

using plugin_support::STRING_EX;
using testing::ElementsAre;
using testing::IsEmpty;

class a_pre_download : public download_fixture {
protected:
    void create(const std::string& url) {
        com_ptr<IP2spTask> created;
        client.service().CreatePreTask(STRING_EX(url), {}, created.out());
        task = client.adopt(created.get());
        task->SetStartParams({}, STRING_EX(folder.path("")), STRING_EX("file"), 5);
    }
    void wait_for_bytes(std::uint64_t count) {
        wait_until([&] { return info_of(*task).downloaded_bytes >= count; });
    }

    com_ptr<IP2spTask6> task;
};

const std::string large_file = sample_file(40'000'000);
constexpr std::uint64_t first_part = 16 << 20;

TEST_F(a_pre_download, that_has_all_its_bytes_completes_when_it_gets_its_folder) {
    for (const std::size_t size : {0, 1, 200'000}) {
        const std::string file = content.substr(0, size);
        server.files().write("part", file);
        create(server.url("part"));
        task->Resume();
        wait_until([&] { return info_of(*task).is_data_started; });
        wait_for_bytes(size);
        EXPECT_THAT(names_on_disk(folder.native()), IsEmpty());
        ASSERT_EQ(client.run(task), EXIT_COMPLETED);
        expect_whole_file(*task, folder, file);
        EXPECT_EQ(info_of(*task).received_bytes, size);
        std::filesystem::remove(folder.native() / "file");
    }
}

TEST_F(a_pre_download, knows_its_cid_before_it_has_a_file) {
    create(server.url("sample"));
    task->Resume();
    wait_until([&] { return !cid_of(*task).empty(); });
    EXPECT_EQ(cid_of(*task), right_ids(content).first);
    EXPECT_THAT(names_on_disk(folder.native()), IsEmpty());
}

TEST_F(a_pre_download, fetches_again_what_a_stop_has_taken_from_the_cache) {
    create(server.url("sample"));
    task->Resume();
    wait_for_bytes(1);
    task->Stop();
    task->Start();
    client.wait_for_end(task.get(), 2);
    EXPECT_THAT(client.ends(task.get()), ElementsAre(EXIT_STOPPED, EXIT_COMPLETED));
    expect_whole_file(*task, folder, content);
}

TEST_F(a_pre_download, may_be_started_without_having_begun_or_after_it_has_failed) {
    create(server.url("sample"));
    EXPECT_EQ(client.run(task), EXIT_COMPLETED);
    std::filesystem::remove(folder.native() / "file");

    create(server.url("late"));
    task->Resume();
    EXPECT_EQ(client.wait_for_end(task.get()), EXIT_FAILED);
    server.files().write("late", content);
    task->Start();
    ASSERT_EQ(client.wait_for_end(task.get(), 2), EXIT_COMPLETED);
    expect_whole_file(*task, folder, content);
}

// The first connection is still in the middle of the old file when a second one announces the new size.
TEST_F(a_pre_download, keeps_no_byte_of_a_file_that_changes_its_size) {
    const std::string old_file(6'000'000, 'o'), new_file = sample_file(5'000'000);
    const scripted_http_server origin(
        [&](const received_request& r) { return range_answer(r.number == 0 ? old_file : new_file, r); });
    create(origin.url());
    int pipes = 0;
    std::vector<int> pipes_at_reset;
    on_event(*task, "pipe created", [&] { ++pipes; });
    on_event(*task, "pipe closed", [&] { --pipes; });
    on_event(*task, "content reset", [&] { pipes_at_reset.push_back(pipes); });
    const com_ptr<ISpeedLimit> limit = limit_speed(*task, 4000);
    task->Resume();
    wait_until([&] { return info_of(*task).file_size == new_file.size(); });
    limit->SetLimit(ISpeedLimit::unlimited);
    ASSERT_EQ(client.run(task), EXIT_COMPLETED);
    EXPECT_THAT(pipes_at_reset, ElementsAre(1));
    expect_whole_file(*task, folder, new_file);
}

TEST_F(a_pre_download, takes_only_a_first_part_until_it_has_its_folder) {
    const scripted_http_server::script servers[] = {
        [](const received_request& r) { return range_answer(large_file, r); },
        [](const received_request&) { return status_answer(200, {}, large_file); },
        [](const received_request&) { return chunked_answer(large_file, 1'000'000); },
    };
    for (const scripted_http_server::script& answer : servers) {
        const scripted_http_server origin(answer);
        create(origin.url());
        task->Resume();
        wait_until([&] { return info_of(*task).received_bytes >= first_part; });
        ASSERT_EQ(client.run(client.open(order("other"))), EXIT_COMPLETED);
        EXPECT_LE(info_of(*task).received_bytes, 2 * first_part + 1'000'000);
        std::filesystem::remove(folder.native() / "other");

        ASSERT_EQ(client.run(task), EXIT_COMPLETED);
        expect_whole_file(*task, folder, large_file);
        std::filesystem::remove(folder.native() / "file");
    }
}

TEST_F(a_pre_download, knows_the_cid_of_a_large_file_too) {
    server.files().write("large", large_file);
    create(server.url("large"));
    task->Resume();
    wait_for_bytes(first_part);
    wait_until([&] { return !cid_of(*task).empty(); });
    EXPECT_EQ(cid_of(*task), right_ids(large_file).first);
    EXPECT_LT(info_of(*task).downloaded_bytes, first_part + 100'000);
}

// Nothing that they hold can leave the disk cache.
TEST_F(a_pre_download, leaves_room_to_others_however_many_there_are) {
    server.files().write("large", large_file);
    std::vector<com_ptr<IP2spTask6>> tasks;
    for (int i = 0; i < 7; ++i) {
        create(server.url("large"));
        tasks.push_back(task);
        task->Resume();
        wait_for_bytes(1);
    }
    ASSERT_EQ(client.run(client.open({server.url("large"), folder.path(""), "other"})), EXIT_COMPLETED);
    tasks.pop_back();
    for (const com_ptr<IP2spTask6>& earlier : tasks) earlier->Stop();
    wait_for_bytes(first_part);
}

} // namespace
} // namespace ferrant
