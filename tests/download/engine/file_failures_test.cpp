// Runs that their files end, and the runs after them.
#include "download/engine/engine_fixture.h"
#include "download/tasks/records/error_info.h"
#include "platform/files/path.h"
#include "plugin_support/files/paths.h"
#include "support/running_program.h"
#include "support/small_volume.h"

namespace ferrant {
namespace {

namespace fs = std::filesystem;
using testing::ElementsAre;

class a_run : public download_fixture {};

TEST_F(a_run, fails_on_a_full_disk_and_the_next_succeeds_when_there_is_room) {
    const small_volume volume("tmpfs", 3'000'000);
    if (!volume) GTEST_SKIP() << "mounting is not allowed here";
    std::ofstream(volume.native() / "filler") << content;
    const com_ptr<IP2spTask6> task = client.open({server.url("sample"), volume.path("")});
    EXPECT_EQ(client.run(task), EXIT_FAILED);
    EXPECT_EQ(result_code_of(*task), error_disk_full);
    EXPECT_THAT(names_on_disk(volume.native()), ElementsAre("filler"));

    fs::remove(volume.native() / "filler");
    ASSERT_EQ(task->Restart(), S_OK);
    EXPECT_EQ(client.wait_for_end(task.get(), 2), EXIT_COMPLETED);
    EXPECT_TRUE(content_on_disk(volume.native() / "file") == content);
}

TEST_F(a_run, fails_when_a_file_without_a_length_fills_the_disk) {
    const small_volume volume("tmpfs", 1'000'000);
    if (!volume) GTEST_SKIP() << "mounting is not allowed here";
    const scripted_http_server chunks([&](const received_request&) { return chunked_answer(content, 5000); });
    const com_ptr<IP2spTask6> task = client.open({chunks.url(), volume.path("")});
    EXPECT_EQ(client.run(task), EXIT_FAILED);
    EXPECT_EQ(result_code_of(*task), error_cannot_write);
    EXPECT_FALSE(fs::exists(volume.native() / "file"));
}

TEST_F(a_run, that_could_not_create_its_file_leaves_nothing_to_one_restarted_inside_its_end) {
    folder.write("below"); // a file, where a folder is needed
    const com_ptr<IP2spTask6> task = client.open({server.url("sample"), folder.path("below\\")});
    client.on_ended = [&](IP2spTask&, std::int32_t) {
        if (!fs::is_regular_file(folder.native() / "below")) return;
        EXPECT_EQ(result_code_of(*task), error_cannot_write);
        fs::remove(folder.native() / "below");
        fs::create_directory(folder.native() / "below");
        task->Restart();
    };
    task->Start();
    client.wait_for_end(task.get(), 2);
    EXPECT_THAT(client.ends(task.get()), ElementsAre(EXIT_FAILED, EXIT_COMPLETED));
    EXPECT_TRUE(has_arrived("below/file"));
}

TEST_F(a_run, fails_at_once_on_files_that_cannot_be_continued) {
    const fs::path progress = folder.native() / "file.vq.cfg", data = folder.native() / "file.vq";
    const com_ptr<IP2spTask6> task = start_slow_task(order());
    task->Stop();
    const std::string sound = content_on_disk(progress);
    const std::uint64_t received = info_of(*task).received_bytes;

    const std::pair<std::function<void()>, task_error> damages[] = {
        {[&] { fs::remove(progress); }, error_progress_file_missing},
        {[&] { folder.write("file.vq.cfg", sound.substr(0, sound.size() / 2)); }, error_cannot_continue},
        {[&] { folder.write("file.vq.cfg", std::string(sound).replace(1, 1, "\x7f")); },
         error_progress_file_too_new},
    };
    std::size_t runs = 1;
    for (const auto& [damage, error] : damages) {
        damage();
        ASSERT_EQ(task->Restart(), S_OK);
        EXPECT_EQ(client.wait_for_end(task.get(), ++runs), EXIT_FAILED);
        EXPECT_EQ(result_code_of(*task), error);
        EXPECT_EQ(info_of(*task).received_bytes, received);
        EXPECT_TRUE(fs::exists(data));
    }

    folder.write("file.vq.cfg", sound);
    task->SetSpeedLimit(ITask::download_limit, nullptr);
    task->Restart();
    ASSERT_EQ(client.wait_for_end(task.get(), ++runs), EXIT_COMPLETED);
    expect_whole_file(*task, folder, content);
}

TEST_F(a_run, succeeds_in_a_program_that_cannot_save_its_own_figures) {
    const fs::path figures = folder.native() / ".local/share/norvek/Norvek Network/Norvek/norvek.dat";
    fs::create_directories(figures.parent_path());
    fs::create_symlink("missing folder/norvek.dat", figures);
    const std::string path = platform::native_path(plugin_support::get_exe_dir() + "fetch_url").value();
    running_program program("sh -c \"HOME='" + folder.native().string() + "' '" + path + "' " +
                            server.url("sample") + " '" + (folder.native() / "file").string() +
                            "'; echo ended with $?\"");
    EXPECT_EQ(program.find_line("ended"), "ended with 0\n");
    EXPECT_TRUE(has_arrived());
}

TEST_F(a_run, over_a_whole_file_completes_with_its_ids_and_without_the_server) {
    const std::string small = sample_file(300);
    const scripted_http_server origin([&](const received_request& r) { return range_answer(small, r); });
    const com_ptr<IP2spTask6> first = client.open({origin.url(), folder.path("")});
    on_event(*first, "file size", [task = first.get()] { task->Stop(); }); // inside the only write
    ASSERT_EQ(client.run(first), EXIT_STOPPED);

    const com_ptr<IP2spTask6> second = client.open({origin.url(), folder.path("")});
    ASSERT_EQ(client.run(second), EXIT_COMPLETED);
    expect_whole_file(*second, folder, small);
    EXPECT_EQ(origin.connection_count(), 1u);
}

} // namespace
} // namespace ferrant
