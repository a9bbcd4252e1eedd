/*
 * Tests two situations in which changes could get lost: kernel notices that overflow their queue,
 * and a file that is still locked. In the first, a directory_watcher has to make dirtraverse scan
 * the whole root, and a scan_log gathers the records until the scan ends. In the second, a
 * change_queue is polled by hand and must keep the locked file back while it passes on the rest.
 */
#include "sync_engine/state/changes/directory_watcher.h"

#include "platform/files/file.h"
#include "sync_engine/state/changes/unwatched_folder.h"
#include "sync_engine/state/changes/watched_folder.h"

#include <future>
#include <gmock/gmock.h>

using testing::IsSupersetOf;

namespace halvesta {
namespace {

class scan_log final : public scan_listener {
public:
    // Works once per object, since a promise gives out its future only once. The wait also makes
    // it possible to read paths_ without a lock.
    std::set<std::u16string> wait_for_end() {
        done_.get_future().wait();
        return paths_;
    }

private:
    void on_records(std::vector<change_record> records) override {
        for (const change_record& record : records) paths_.insert(record.path);
    }
    void on_problem(scan_problem, const std::u16string&) override {}
    void on_readable(const std::u16string&) override {}
    void on_loaded(std::optional<std::vector<path_key>>) override {}
    void on_scan_done() override { done_.set_value(); }

    std::set<std::u16string> paths_;
    std::promise<void> done_;
};

TEST(directory_watcher, scans_everything_when_notices_were_lost) {
    unwatched_folder folder;
    platform::folder_watch watch;
    scan_log found;
    dirtraverse scan(folder.folder(), folder.database(), folder.state(), watch, found);
    ASSERT_TRUE(watch.add(folder.folder().root().utf8()));
    // Two notices each, of which the kernel queues 16,384.
    for (int i = 0; i < 10'000; ++i) std::ofstream(folder.native() / std::to_string(i));
    // The watcher does not exist yet, and 10,000 files give 20,000 notices, so the queue is full
    // before this folder is made.
    std::filesystem::create_directory(folder.native() / "last");
    const directory_watcher watcher(folder.folder(), watch, scan, [](const auto&) {});
    EXPECT_THAT(found.wait_for_end(), IsSupersetOf({u"/0", u"/9999", u"/last"}));
}

TEST(change_queue, holds_back_a_locked_file) {
    watched_folder folder;
    const std::string path = folder.folder().make_local_path(u"/a").utf8();
    std::ofstream(folder.native() / "a") << "text";
    change_queue queue(folder.folder());
    std::vector<change_record> passed;
    const auto pass_on = [&] { queue.pass_on([&](auto records) { passed = std::move(records); }); };
    {
        const platform::unique_handle lock = platform::open_file(path);
        ASSERT_TRUE(lock);
        queue.push({.path = u"/a", .is_written = true}, change_queue::urgency::being_written);
        // Lacks is_written, yet both records for /a become one, which is counted once and keeps
        // the flag of the first.
        queue.push({.path = u"/a"});
        queue.push({.path = u"/gone"});
        pass_on();
        ASSERT_EQ(passed.size(), 1);
        EXPECT_EQ(passed[0].path, u"/gone");
        EXPECT_EQ(queue.count(), 1);
    }
    while (queue.count() > 0) pass_on();
    EXPECT_EQ(passed[0].path, u"/a");
    EXPECT_TRUE(passed[0].is_written);
}

} // namespace
} // namespace halvesta
