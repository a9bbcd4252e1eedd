// Servers that send wrong bytes, while the hub knows the right ones.
#include "download/hub/hub_file.h"
#include "download/sources/sources_fixture.h"
#include "download/tasks/progress/cfg_format.h"
#include "platform/files/path.h"
#include "plugin_support/files/paths.h"

namespace ferrant {
namespace {

// Changes every second block, and the last one.
std::string with_wrong_blocks(std::string content) {
    // Byte 1000 of blocks 0, 2, 4 and so on is changed. Flipping one bit gives a different byte
    // whatever was there, so each of these blocks is surely wrong. The content must not be empty,
    // as the last byte is changed too.
    for (std::size_t at = 1000; at < content.size(); at += 2 * min_block_size) content[at] ^= 1;
    content.back() ^= 1;
    return content;
}

// Shared ground for the servers that lie: a low limit of wrong blocks, a wrong copy of the file,
// and ways to see what the hub was told and how much came from the origin.
class wrong_bytes : public several_sources {
protected:
    static constexpr std::size_t max_error_blocks = 3;

    wrong_bytes() {
        plugin_support::module_setting.set_int64("resource", "max_server_error_blocks", max_error_blocks);
    }

    // Returns how many blocks the hub was told that this server had sent wrongly.
    std::size_t blocks_reported_of(const std::string& url) {
        std::size_t count = 0;
        // The corrections are read on the frame thread. Each mention of the url adds one, so a
        // server named in three reports gives 3.
        client.host().run([&] {
            for (const cmd_report_correction& report : hub.corrections)
                for (const auto& named : report.servers) count += named.url == url;
        });
        return count;
    }
    std::uint64_t bytes_of_origin(IP2spTask6& task) const {
        std::uint64_t bytes = 0;
        task.GetOriginBytes(&bytes);
        return bytes;
    }

    const std::string wrong_file = with_wrong_blocks(file);
};

// The parameter is the level at which the hub knows the file.
class from_a_mirror : public wrong_bytes, public testing::WithParamInterface<std::int32_t> {};

TEST_P(from_a_mirror, are_fetched_again_and_it_is_dropped_at_its_limit) {
    // Holds back both sound servers until the liar has reached its limit; otherwise they could
    // send the file before it had sent enough wrong blocks. Atomic, because it is set here and
    // read in the handlers.
    std::atomic<bool> has_lied_enough = false;
    const auto wait_and_answer = [&](const received_request& r) {
        wait_until([&] { return has_lied_enough.load(); });
        return range_answer(file, r);
    };
    const scripted_http_server origin(wait_and_answer), mirror(wait_and_answer);
    const std::string liar = add(wrong_file).url;
    tell_hub(GetParam(), {liar, mirror.url()});
    const com_ptr<IP2spTask6> task = open(origin.url());
    task->Start();
    wait_until([&] { return blocks_reported_of(liar) >= max_error_blocks; });
    has_lied_enough = true;
    ASSERT_EQ(client.wait_for_end(task.get()), EXIT_COMPLETED);
    expect_whole_file(*task, folder, file);

    const std::size_t wrong_blocks = blocks_reported_of(liar);
    EXPECT_LE(wrong_blocks, max_error_blocks + 2); // those that were checked together
    // The sound mirror must not be blamed for blocks that the liar spoiled.
    EXPECT_EQ(blocks_reported_of(mirror.url()), 0u);
    // Room for 18,000,000 bytes and one more block for each wrong one. Throwing away far more than
    // the wrong blocks would exceed it.
    EXPECT_LE(info_of(*task).received_bytes, file.size() * 1.5 + wrong_blocks * min_block_size);
}

INSTANTIATE_TEST_SUITE_P(at_level, from_a_mirror, testing::Values(gcid_confirmed, gcid_from_one_server),
                         testing::PrintToStringParamName());

class at_a_low_level : public wrong_bytes {
protected:
    // Reads the kind from the progress file and not from the task, so it also works for a download
    // in another process. While there are no bytes to decode, the record keeps its initial kind
    // and callers can go on polling.
    source_kind saved_kind() const {
        cfgdata_info record;
        const std::string bytes = content_on_disk(folder.native() / "file.vq.cfg");
        if (!bytes.empty()) decode_cfg(bytes, record);
        return record.kind;
    }

    // Breaks off after one block. The next request shows that this has arrived, and is answered when the task
    // has settled on a source.
    const scripted_http_server origin{[this](const received_request& r) {
        // Requests are counted from 0, so only the very first is cut to a single block.
        if (r.number == 0) return range_answer(file, r).with_body_of(min_block_size);
        // The flag stays set once the kind has been seen, so later requests are answered even if
        // the progress file has changed or gone since.
        wait_until([this] { return has_settled_ |= saved_kind() >= source_kind::other; });
        return range_answer(file, r);
    }};
    const scripted_http_server liar{[this](const received_request& r) {
        // The second request to the origin shows that its first block has arrived, so the liar
        // always comes after sound bytes.
        wait_until([this] { return origin.requests().size() > 1; });
        return range_answer(wrong_file, r);
    }};

    com_ptr<IP2spTask6> open_at_origin() {
        const com_ptr<IP2spTask6> task = open(origin.url());
        task->SetConnectionLimits(0, 1, 10); // tries it again after one second
        return task;
    }

private:
    bool has_settled_ = false;
};

TEST_F(at_a_low_level, leave_only_the_origin) {
    tell_hub(gcid_from_several_servers, {liar.url()});
    const com_ptr<IP2spTask6> task = open_at_origin();
    ASSERT_EQ(client.run(task), EXIT_COMPLETED);
    expect_whole_file(*task, folder, file);
    // If the origin accounts for exactly the file size, none of the file came from the liar.
    EXPECT_EQ(bytes_of_origin(*task), file.size());
}

// The dispatcher has this mirror too, but the task's store has not.
TEST_F(at_a_low_level, leave_only_the_origin_also_if_a_client_has_named_the_mirror) {
    // The hub knows the file but names no mirror; the liar comes in through the sub-task alone.
    tell_hub(gcid_from_several_servers, {});
    const com_ptr<IP2spTask6> task = open_at_origin();
    task->Start();
    wait_until([&] { return info_of(*task).is_file_created; });
    com_ptr<IP2spSubTask4> sub_task = start_sub_task(*task, {0, file.size()}, {liar.url()});
    ASSERT_EQ(client.wait_for_end(task.get()), EXIT_COMPLETED);
    client.host().run([&] { sub_task = nullptr; });
    expect_whole_file(*task, folder, file);
    EXPECT_EQ(bytes_of_origin(*task), file.size());
}

// A continued task would take the mirrors again if its files did not tell.
TEST_F(at_a_low_level, leave_only_the_origin_also_after_the_program_was_killed) {
    const std::string answer = folder.native() / "hub";
    write_hub_file(answer, info_of_file(file, gcid_from_several_servers), {liar.url()});
    {
        const std::string path = platform::native_path(plugin_support::get_exe_dir() + "fetch_url").value();
        const running_program program("'" + path + "' " + origin.url() + " '" +
                                      (folder.native() / "file").string() + "' hub_file=" + answer +
                                      " CFileIoSystemImp.flush_threshold=1");
        // The kill has to wait for this, because the kind in the progress file is what tells the
        // next task to keep to the origin.
        wait_until([&] { return saved_kind() == source_kind::origin; });
        program.kill_now();
    }
    std::filesystem::remove(answer);
    // The hub offers the liar again, so it is the saved state that must keep it out.
    tell_hub(gcid_from_several_servers, {liar.url()});
    const com_ptr<IP2spTask6> task = open(origin.url());
    ASSERT_EQ(client.run(task), EXIT_COMPLETED);
    expect_whole_file(*task, folder, file);
    EXPECT_EQ(bytes_of_origin(*task), file.size());
}

// The sound server is slow today, so only the other one has sent anything in this run.
TEST_F(at_a_low_level, leave_only_the_source_of_an_earlier_run) {
    const std::string lost = add(file, "return 404;").url, liar = add(wrong_file).url;
    // The sound server is first the origin itself, then a mirror beside an origin that answers
    // 404.
    for (const bool is_origin : {true, false}) {
        SCOPED_TRACE(is_origin);
        enum class sending { first_bytes, nothing, all };
        std::atomic<sending> state = sending::first_bytes;
        const scripted_http_server sound([&](const received_request& r) {
            constexpr std::size_t most = 10'000'000;
            // Skips "bytes=" and reads up to the dash. Each request must have a Range field, or
            // stoull throws.
            const std::size_t first = std::stoull(r.field("Range").substr(std::string_view("bytes=").size()));
            // Nothing beyond byte 10,000,000 is sent in this state: a request from 4,000,000 gets
            // 6,000,000 bytes, one from 11,000,000 gets none. The first run therefore cannot
            // complete, yet it can pass the 8,000,000 at which it is stopped.
            if (state == sending::first_bytes)
                return range_answer(file, r).with_body_of(most - std::min(first, most),
                                                          scripted_answer::keep);
            wait_until([&] { return state == sending::all; });
            return range_answer(file, r);
        });
        const std::string origin = is_origin ? sound.url() : lost;
        tell_hub(gcid_from_several_servers, {sound.url()});
        com_ptr<IP2spTask6> task = open(origin);
        task->Start();
        wait_until([&] { return info_of(*task).downloaded_bytes > 8'000'000; });
        task->Stop();

        // Set between the two runs, so that the liar is the only one to send anything until the
        // task has settled.
        state = sending::nothing;
        tell_hub(gcid_from_several_servers, {liar, sound.url()});
        task = open(origin);
        task->Start();
        wait_until([&] { return saved_kind() >= source_kind::other; });
        // Released only now; had the sound server answered sooner, the liar would not have been
        // alone.
        state = sending::all;
        ASSERT_EQ(client.wait_for_end(task.get()), EXIT_COMPLETED);
        expect_whole_file(*task, folder, file);
        // Without this the second pass would find the finished file of the first.
        std::filesystem::remove(folder.native() / "file");
    }
}

// The bytes that have arrived fit no other server's, whatever the client that continues the task asks for.
TEST_F(at_a_low_level, leave_only_the_mirror_if_the_origin_has_failed) {
    // The first server added is the origin, so here the origin fails and the mirror with the wrong
    // file is the sole source.
    add(file, "return 404;");
    add(wrong_file);
    tell_hub(gcid_from_several_servers);
    // The task is continued once under the url of the failed origin and once under that of the
    // mirror.
    for (const file_server& named_origin : servers) {
        com_ptr<IP2spTask6> task = open();
        task->Start();
        wait_until([&] { return saved_kind() == source_kind::other; });
        task->Stop();
        task = client.open({.url = named_origin.url, .folder = folder.path("")});
        ASSERT_EQ(client.run(task), EXIT_COMPLETED);
        // The wrong file is the expected one: it is whole and comes from one server, whereas a
        // mixture would match neither.
        expect_whole_file(*task, folder, wrong_file);
        std::filesystem::remove(folder.native() / "file");
    }
}

// The hub has its ids from one server, which may have been the one that was wrong.
TEST_F(wrong_bytes, that_the_origin_always_sends_count_as_right) {
    const std::string origin = add(wrong_file).url;
    std::atomic<bool> has_origin_failed_a_check = false;
    // Stays silent until the origin has been reported for a block, so that it is the origin's
    // bytes that fail the check first.
    const scripted_http_server mirror([&](const received_request& r) {
        wait_until([&] { return has_origin_failed_a_check.load(); });
        return range_answer(file, r);
    });
    tell_hub(gcid_from_one_server, {mirror.url()});
    const com_ptr<IP2spTask6> task = open();
    task->Start();
    wait_until([&] { return blocks_reported_of(origin) != 0; });
    has_origin_failed_a_check = true;
    ASSERT_EQ(client.wait_for_end(task.get()), EXIT_COMPLETED);
    // The origin sends the same bytes each time, and at this level they outweigh the hub's ids, so
    // its version is kept.
    expect_whole_file(*task, folder, wrong_file);
}

TEST_F(wrong_bytes, that_differ_each_time_disprove_the_origin) {
    const scripted_http_server origin([](const received_request& r) {
        std::string version = file;
        // Request 0 adds 1 to this byte, request 1 adds 2, so two fetches of the first block
        // disagree with each other and with the file. The right value would come back only at
        // request 255, when the byte wraps round.
        version[1000] = static_cast<char>(version[1000] + 1 + r.number);
        return range_answer(version, r);
    });
    tell_hub(gcid_from_one_server, {add(file).url});
    const com_ptr<IP2spTask6> task = open(origin.url());
    ASSERT_EQ(client.run(task), EXIT_COMPLETED);
    expect_whole_file(*task, folder, file);
}

// Both servers agree on the same wrong bytes, but with gcid_confirmed that does not help: the run
// has to fail and not deliver them, unlike at gcid_from_one_server, where a constant origin wins.
TEST_F(wrong_bytes, from_every_source_fail_a_file_that_the_hub_vouches_for) {
    add(wrong_file);
    add(wrong_file);
    tell_hub(gcid_confirmed);
    EXPECT_EQ(client.run(open()), EXIT_FAILED);
}

} // namespace
} // namespace ferrant
