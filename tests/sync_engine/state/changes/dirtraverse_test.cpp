/*
 * Checks how dirtraverse merges repeated requests for one folder: a new request joins one that
 * still waits, but not a scan that has begun. A held_scan stops the first scan inside its
 * callback, so that the test can add requests at a known moment and later compare what was
 * reported.
 */
#include "sync_engine/state/changes/dirtraverse.h"

#include "sync_engine/state/changes/unwatched_folder.h"

#include <future>
#include <gmock/gmock.h>

using testing::ElementsAre;

namespace halvesta {
namespace {

// Holds up the first scan that finds something, until it is released.
class held_scan final : public scan_listener {
public:
    void wait_for_begin() { begin_.get_future().wait(); }
    void release() { release_.set_value(); }
    // Returns for each scan whether its files count as written. Call it when all have ended.
    const std::vector<bool>& scans() const { return scans_; }

private:
    void on_records(std::vector<change_record> records) override {
        scans_.push_back(records.front().is_written);
        // Only the first scan may touch the promises, as setting one twice would throw.
        if (scans_.size() > 1) return;
        begin_.set_value();
        release_.get_future().wait();
    }
    void on_problem(scan_problem, const std::u16string&) override {}
    void on_readable(const std::u16string&) override {}
    void on_loaded(std::optional<std::vector<path_key>>) override {}
    void on_scan_done() override {}

    std::promise<void> begin_, release_;
    std::vector<bool> scans_;
};

TEST(dirtraverse, repeats_a_scan_only_if_it_has_begun) {
    unwatched_folder folder;
    std::filesystem::create_directory(folder.native() / "renamed");
    platform::folder_watch watch;
    held_scan found;
    dirtraverse scan(folder.folder(), folder.database(), folder.state(), watch, found);
    scan.scan(u"/renamed");
    found.wait_for_begin();
    // These three become one waiting scan, which with the held one makes 2. A single true among
    // them makes the files count as written, even if a false follows.
    for (const bool is_renamed : {false, true, false}) scan.scan(u"/renamed", is_renamed);
    EXPECT_EQ(scan.pending_count(), 2);
    found.release();
    while (scan.pending_count() > 0) usleep(1000);
    EXPECT_THAT(found.scans(), ElementsAre(false, true));
}

} // namespace
} // namespace halvesta
