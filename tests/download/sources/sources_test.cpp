// Whole downloads from all the servers that have the file, whoever names them.
#include "download/sources/sources_fixture.h"
#include "peers/vsftpd_server.h"

#include <set>

namespace ferrant {
namespace {

// Downloads one file from many servers at once and checks that it arrives whole, whichever side
// has named the mirrors. With hub, the task learns of them from the test hub's answer; with
// client, a sub-task that shares the task's dispatcher and output is given the same list. Further
// tests look at a sub-task that starts early or covers only part of the file, and at a download
// that is stopped and continued by new tasks.
enum class named_by { hub, client };

class all_servers : public several_sources, public testing::WithParamInterface<named_by> {
protected:
    all_servers() : several_sources(GetParam() == named_by::hub) { ftp_server.files().write("sample", file); }

    // Waits until each of these has sent bytes to the task or its sub-task.
    void wait_for_bytes(std::set<std::string> urls, IP2spTask6& task, IP2spSubTask4* sub_task) {
        // urls is a copy from which each server is struck once it has sent something, so servers
        // may be seen in different rounds. The snapshot is taken anew in each round, or the
        // figures would never change.
        wait_until([&] {
            std::uint32_t count = 0;
            task.LockPipeInfo(&count);
            pipe_info source{};
            const auto look = [&] {
                if (source.received_bytes > 0) urls.erase(std::string(source.url, source.url_length));
            };
            for (std::uint32_t i = 0; task.GetPipeInfo(i, &source) == S_OK; ++i) look();
            // The sub-task is read on the frame thread. Without one, the loop ends before its
            // first call.
            client.host().run([&] {
                for (std::uint32_t i = 0; sub_task && sub_task->GetResourceInfo(i, &source) == S_OK; ++i)
                    look();
            });
            return urls.empty();
        });
    }

    // Expects that the hub has heard of every byte, and of the servers that it should not name again.
    void expect_reports(const file_server& with_other_size, const file_server& without_file) {
        using kind = cmd_report_change_ex::kind;
        ASSERT_EQ(hub.completions.size(), 1u);
        const cmd_report_dwstat& end = hub.completions.front();
        EXPECT_EQ(end.origin_bytes + end.other_server_bytes, file.size());
        // Seven servers were added with add, and the FTP server makes eight.
        EXPECT_EQ(end.resource_count, servers.size() + 1);
        ASSERT_EQ(hub.changes.size(), 1u);
        std::map<std::string, std::uint32_t> kinds;
        // The kinds are flags, so several changes for one url are merged. The server of the wrong
        // size may carry other flags as well, while the one without the file must have exactly
        // not_valid.
        for (const auto& change : hub.changes.front().changes) kinds[change.url] |= change.kind;
        EXPECT_TRUE(kinds[with_other_size.url] & kind::other_size);
        EXPECT_EQ(kinds[without_file.url], kind::not_valid);
        // No third server may be reported, not even the one that was killed halfway.
        EXPECT_EQ(kinds.size(), 2u);
    }

    const vsftpd_server ftp_server{{.settings = "anon_max_rate=4000000\n", .address = "127.0.0.1"}};
};

TEST_P(all_servers, deliver_and_the_odd_ones_do_no_harm) {
    // servers is a std::list, so these references stay valid while more servers are added.
    const file_server &origin = add(file), &mirror = add(file), &secure_mirror = add(file, slow, true);
    // With max_ranges 0 nginx ignores range requests and sends the file from its start.
    add(file, std::string("max_ranges 0;") + slow);
    const file_server &shorter = add(file.substr(0, 9'000'000)), &missing = add(file, "return 404;");
    file_server& short_lived = add(file);
    std::vector<std::string> mirrors = urls_of_mirrors();
    mirrors.push_back(ftp_server.url("sample"));
    tell_hub(gcid_from_several_servers, mirrors);

    const com_ptr<IP2spTask6> task = open();
    const com_ptr<ISpeedLimit> limit = limit_speed(*task, 200'000);
    task->Start();
    com_ptr<IP2spSubTask4> sub_task;
    if (GetParam() == named_by::client) {
        wait_until([&] { return info_of(*task).is_file_created; });
        // The sub-task gets the same limit object, since the task's own limit does not hold it
        // back. Lifting it later frees both.
        sub_task = start_sub_task(*task, {0, file.size()}, mirrors, limit.get());
    }
    // The quickest could send the whole file before the others have begun.
    wait_for_bytes({origin.url, mirror.url, secure_mirror.url, ftp_server.url("sample")}, *task,
                   sub_task.get());
    limit->SetLimit(ISpeedLimit::unlimited);
    // A third is 4,000,000 of the 12,000,000 bytes, so the server dies while much is still to be
    // fetched.
    wait_until([&] { return info_of(*task).downloaded_bytes > file.size() / 3; });
    short_lived.nginx.kill();
    ASSERT_EQ(client.wait_for_end(task.get()), EXIT_COMPLETED);
    expect_whole_file(*task, folder, file);
    for (const file_server* const sound : {&origin, &mirror, &secure_mirror})
        wait_until([&] { return sound->has_sent_data(); });
    const std::regex transfer("DOWNLOAD: .*, [1-9][0-9]* bytes");
    wait_until([&] { return std::regex_search(ftp_server.log(), transfer); });
    client.host().run([&] { sub_task = nullptr; });
    if (GetParam() == named_by::hub) expect_reports(shorter, missing);
}

INSTANTIATE_TEST_SUITE_P(, all_servers, testing::Values(named_by::hub, named_by::client),
                         [](const auto& run) { return run.param == named_by::hub ? "by_hub" : "by_client"; });

class a_sub_task : public several_sources {};

TEST_F(a_sub_task, that_begins_before_the_size_is_known_fetches_nothing_twice) {
    for (int server = 0; server < 3; ++server) add(file);
    const com_ptr<IP2spTask6> task = open();
    task->Start();
    // Nothing waits for is_file_created here, unlike in the other tests, so the sub-task may begin
    // before the task knows the size.
    com_ptr<IP2spSubTask4> sub_task = start_sub_task(*task, {0, file.size()}, urls_of_mirrors());
    ASSERT_EQ(client.wait_for_end(task.get()), EXIT_COMPLETED);
    expect_whole_file(*task, folder, file);
    std::uint64_t from_mirrors = 0, unused = 0;
    client.host().run([&] {
        sub_task->GetByteTotals(&from_mirrors, &unused);
        sub_task = nullptr;
    });
    // The factor allows 15,000,000 bytes for a file of 12,000,000, far less than fetching it
    // twice.
    EXPECT_LT(from_mirrors, file.size() * 1.25); // the origin may have sent next to nothing
}

TEST_F(a_sub_task, for_the_middle_of_a_file_writes_nothing_outside_it) {
    // Position and length: the part runs from 3,000,000 up to 9,000,000.
    constexpr range middle{3'000'000, 6'000'000};
    add(file);
    // The mirror sends nothing but the letter m, which marks its bytes in the finished file.
    add(std::string(middle.length(), 'm'));
    const com_ptr<IP2spTask6> task = open();
    // Keeps the origin from filling the middle itself before the mirror has sent more than half of
    // it.
    const com_ptr<ISpeedLimit> limit_of_origin = limit_speed(*task, 4000);
    task->Start();
    wait_until([&] { return info_of(*task).is_file_created; });
    com_ptr<IP2spSubTask4> sub_task = start_sub_task(*task, middle, urls_of_mirrors());
    wait_until([&] {
        std::uint64_t from_mirror = 0, unused = 0;
        client.host().run([&] { sub_task->GetByteTotals(&from_mirror, &unused); });
        return from_mirror > middle.length() / 2;
    });
    limit_of_origin->SetLimit(ISpeedLimit::unlimited);
    ASSERT_EQ(client.wait_for_end(task.get()), EXIT_COMPLETED);
    client.host().run([&] { sub_task = nullptr; });

    const std::string arrived = content_on_disk(folder.native() / "file");
    ASSERT_EQ(arrived.size(), file.size());
    std::uint64_t bytes_of_mirror = 0;
    for (std::uint64_t at = 0; at < file.size(); ++at) {
        // Where the file itself has an m, the mirror's byte looks like the origin's and is not
        // counted. The final check therefore asks for only a quarter, 1,500,000 bytes, though over
        // 3,000,000 were seen to arrive.
        if (arrived[at] == file[at]) continue;
        ASSERT_TRUE(arrived[at] == 'm' && middle.is_contain({at, 1})) << at;
        ++bytes_of_mirror;
    }
    EXPECT_GT(bytes_of_mirror, middle.length() / 4);
}

class a_stopped_download : public several_sources {};

TEST_F(a_stopped_download, goes_on_with_its_mirrors_and_with_all_that_they_have_sent) {
    add(file, "limit_rate 1m;");
    add(file);
    tell_hub(gcid_from_several_servers);
    // Each pass opens a new task on the same folder, so it can go on only from what the one before
    // left on disk.
    for (const std::uint64_t enough : {3'000'000, 6'000'000, 9'000'000}) {
        const com_ptr<IP2spTask6> task = open();
        task->Start();
        wait_until([&] { return info_of(*task).downloaded_bytes > enough; });
        task->Stop();
    }
    const com_ptr<IP2spTask6> task = open();
    ASSERT_EQ(client.run(task), EXIT_COMPLETED);
    expect_whole_file(*task, folder, file);
    // More than 9,000,000 bytes were there already, so under 3,000,000 remain. Losing much of an
    // earlier run would push this over 6,000,000.
    EXPECT_LT(info_of(*task).received_bytes, file.size() / 2);
}

} // namespace
} // namespace ferrant
