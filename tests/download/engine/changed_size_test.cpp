// Downloads that are continued, and find another size on the server.
#include "download/engine/engine_fixture.h"
#include "download/tasks/records/error_info.h"
#include "support/fast_clock.h"

namespace ferrant {
namespace {

using request = const received_request&;

// Each file is longer than the 2000 bytes that leave_start_of lets through, so the first download
// is always stopped in the middle.
const std::string large = sample_file(1'000'000), other_large(900'000, 'l');
const std::string page(5000, 'p'), small(3000, 's');

// How a server sends a file.
using manner = scripted_answer (*)(const std::string& file, request);
const manner with_ranges = [](const std::string& file, request r) { return range_answer(file, r); };
const manner whole = [](const std::string& file, request) { return status_answer(200, {}, file); };
const manner chunked = [](const std::string& file, request) { return chunked_answer(file, 500); };
const manner chunked_page = [](const std::string& file, request) {
    return chunked_answer(file, 500, "Content-Type: text/html\r\n");
};
// As a proxy does that checks what it passes on.
const manner chunked_film = [](const std::string& file, request) {
    return chunked_answer(file, 5000, "Content-Type: video/mp4\r\n");
};

class a_continued_download : public testing::Test {
protected:
    // The server reads the script on its own side while the test replaces it, hence the lock. The
    // file is captured by reference and must outlive the last request; the globals above do.
    void serve(manner send, const std::string& file) {
        const std::scoped_lock guard(lock);
        answer = [send, &file](request r) { return send(file, r); };
    }

    // Leaves the files of a download that was stopped after its first bytes.
    void leave_start_of(manner send, const std::string& file) {
        {
            const std::scoped_lock guard(lock);
            answer = [send, &file](request r) {
                // Keeping the connection open after 2000 bytes prevents the download from ending
                // by itself before it is stopped.
                return send(file, r).with_body_of(2000, scripted_answer::keep);
            };
        }
        const com_ptr<IP2spTask6> task = open();
        task->Start();
        // Stopping any earlier could leave nothing on disk to continue from.
        wait_until([&] { return info_of(*task).is_file_created; });
        task->Stop();
        // The next task uses the same files, so this one has to be finished with them.
        client.wait_for_end(task.get());
    }

    // Opens a task as the sync engine does at every try.
    com_ptr<IP2spTask6> open(const std::string& path = "/file") {
        return client.open({server.url(path), folder.path("")});
    }

    void expect_failure(failure_class_code why) {
        const com_ptr<IP2spTask6> task = open();
        EXPECT_EQ(client.run(task), EXIT_FAILED);
        // Drops the last two digits, as 706 / 100 is 7, and compares only the class of the
        // failure.
        EXPECT_EQ(result_code_of(*task) / 100, why);
    }

    const fast_clock clock{10};
    // The lock and the script come before the server, which uses both. Members are destroyed in
    // reverse order, so the server is gone before they are.
    std::mutex lock;
    scripted_http_server::script answer;
    const scripted_http_server server{[this](request r) {
        const std::scoped_lock guard(lock);
        return answer(r);
    }};
    const scratch_folder folder;
    download_client client;
};

TEST_F(a_continued_download, fails_once_for_a_file_that_has_changed_and_then_starts_over) {
    // Two large files of known size, such as 1'000'000 and 900'000 bytes, give failure_other_size.
    // The change counts as doubtful if the new file is small or its answer names no size. The last
    // two rows show this even for the very same file.
    const struct {
        const char* name;
        manner before;
        const std::string& old_file;
        manner after;
        const std::string& new_file;
        failure_class_code failure;
    } changes[] = {
        {"another large file", with_ranges, large, with_ranges, other_large, failure_other_size},
        {"the same without ranges", whole, large, whole, other_large, failure_other_size},
        {"a small file with ranges", with_ranges, large, with_ranges, small, failure_doubtful_size},
        {"the first answer was a page", whole, page, whole, small, failure_doubtful_size},
        {"the first answer had no size", chunked, page, whole, small, failure_doubtful_size},
        {"the same without a size", with_ranges, large, chunked_film, large, failure_doubtful_size},
        {"the same without size and type", with_ranges, large, chunked, large, failure_doubtful_size},
    };
    for (const auto& change : changes) {
        SCOPED_TRACE(change.name);
        leave_start_of(change.before, change.old_file);
        serve(change.after, change.new_file);
        expect_failure(change.failure);

        // A new task in the same folder. It completes only because the failure before it has given
        // up the old bytes.
        const com_ptr<IP2spTask6> task = open();
        ASSERT_EQ(client.run(task), EXIT_COMPLETED);
        expect_whole_file(*task, folder, change.new_file);
        // Clears the folder for the next change, since expect_whole_file accepts no second file
        // there.
        std::filesystem::remove(folder.native() / "file");
    }
}

TEST_F(a_continued_download, starts_over_when_the_task_that_has_failed_is_restarted) {
    leave_start_of(with_ranges, large);
    serve(with_ranges, other_large);
    const com_ptr<IP2spTask6> task = open();
    EXPECT_EQ(client.run(task), EXIT_FAILED);
    task->Restart();
    // The failed run was this task's first end, so the restarted one is the second.
    ASSERT_EQ(client.wait_for_end(task.get(), 2), EXIT_COMPLETED);
    expect_whole_file(*task, folder, other_large);
}

TEST_F(a_continued_download, keeps_its_bytes_while_the_server_sends_error_pages) {
    leave_start_of(with_ranges, large);
    // One page comes with its size, the other without one but as text/html. Both must fail, the
    // second time too: unlike a changed file, an error page must not make the next try start over.
    for (const manner send : {whole, chunked_page}) {
        serve(send, page);
        expect_failure(failure_doubtful_size);
    }
    serve(with_ranges, large);
    const com_ptr<IP2spTask6> task = open();
    ASSERT_EQ(client.run(task), EXIT_COMPLETED);
    // Fewer bytes than the file has means that the ones already on disk were used again.
    EXPECT_LT(info_of(*task).received_bytes, large.size());
    expect_whole_file(*task, folder, large);
}

TEST_F(a_continued_download, starts_over_at_once_if_its_bytes_came_from_another_url) {
    leave_start_of(with_ranges, large);
    serve(with_ranges, other_large);
    int resets = 0;
    // The script ignores the path, so only the URL differs from that of the stopped download.
    const com_ptr<IP2spTask6> task = open("/moved");
    on_event(*task, "content reset", [&] { ++resets; });
    ASSERT_EQ(client.run(task), EXIT_COMPLETED);
    // Exactly one reset and no failed run: bytes from another URL are dropped as soon as the sizes
    // disagree.
    EXPECT_EQ(resets, 1);
    expect_whole_file(*task, folder, other_large);
}

} // namespace
} // namespace ferrant
