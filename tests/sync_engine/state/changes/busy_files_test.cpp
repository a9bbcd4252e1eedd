/*
 * Checks how long the change of a file is held back: while a program still writes the file, or
 * while a change that has stopped another is under way. The tests set the node, the file and the
 * clock, then ask must_wait, which looks at the disk anew for each call. A wait ends with its
 * cause or after a time limit.
 */
#include "sync_engine/state/changes/busy_files.h"

#include "support/fast_clock.h"
#include "support/scratch_folder.h"

#include <gtest/gtest.h>

namespace halvesta {
namespace {

class busy_files_test : public testing::Test {
protected:
    busy_files_test() { write("0123456789"); }

    void write(std::string_view text) const { folder_.write("log", text); }
    static void pass(std::uint32_t seconds) { platform::set_tick64(platform::tick64() + seconds * 1000); }

    // Also checks that the file is counted exactly as long as it has to wait, and keeps the
    // record, since busy_files may change it.
    bool must_wait(change_record record = {.path = u"/log"}) {
        const bool waits = busy_.must_wait(record, node_.key, &node_, disk_view(root_).look(node_.path));
        EXPECT_EQ(busy_.count(), waits);
        last_ = record;
        return waits;
    }

    const fast_clock stopped_{0};
    const scratch_folder folder_;
    const sync_folder root_{file_path::from_utf8(folder_.path())};
    file_node node_{.key = make_path_key(u"/log"),
                    .path = u"/log",
                    .local = {.state = local_state::synced, .dir = dir_flag::file, .size = 10}};
    change_record last_; // as it was when it was examined last
    busy_files busy_{root_};
};

TEST_F(busy_files_test, wait_while_they_are_written_anew) {
    EXPECT_FALSE(must_wait());
    {
        std::ofstream writer(folder_.native() / "log");
        EXPECT_TRUE(must_wait({.path = u"/log", .is_written = true}));
        pass(50);
        writer << "longer than it was" << std::flush;
        EXPECT_TRUE(must_wait()) << "a part of the result";
    }
    EXPECT_FALSE(must_wait());
    EXPECT_TRUE(last_.is_written) << "an earlier record said so";

    // A new wait starts here. The 50 seconds from above do not count, or it would be over before
    // the 59; it ends at 60.
    const std::ofstream never_closed(folder_.native() / "log");
    EXPECT_TRUE(must_wait());
    pass(59);
    EXPECT_TRUE(must_wait());
    pass(1);
    EXPECT_FALSE(must_wait());
}

TEST_F(busy_files_test, wait_until_a_change_that_has_stopped_another_is_committed) {
    const auto begin = [&] {
        node_.local.state = local_state::pending;
        node_.local.has_overtaken = true;
        node_.local.under_way_since = platform::tick();
    };
    begin();
    EXPECT_TRUE(must_wait());
    node_.local.state = local_state::synced;
    EXPECT_FALSE(must_wait()) << "committed";

    begin();
    EXPECT_TRUE(must_wait());
    node_.local.under_way_since = 0;
    EXPECT_FALSE(must_wait()) << "given up";

    begin();
    pass(19);
    EXPECT_TRUE(must_wait());
    pass(1);
    EXPECT_FALSE(must_wait()) << "too slow";

    begin();
    node_.local.size = 3 << 20;
    write(std::string(4 << 20, 'x'));
    // For 10 bytes the wait ended after 20 seconds. With 4 MiB on the disk it lasts beyond 60 and
    // is over by 260.
    pass(60);
    EXPECT_TRUE(must_wait()) << "a large upload through a slow line";
    pass(200);
    EXPECT_FALSE(must_wait());

    begin();
    node_.local.has_overtaken = false;
    EXPECT_FALSE(must_wait()) << "the first of its changes";

    begin();
    node_.local.size = 10 << 20;
    write(std::string(11 << 20, 'x'));
    EXPECT_FALSE(must_wait()) << "large";
}

TEST_F(busy_files_test, do_not_wait_when_they_are_gone) {
    const std::ofstream writer(folder_.native() / "log");
    EXPECT_TRUE(must_wait());
    // Only the name goes: the writer still has the file open, but that no longer matters once the
    // path is empty.
    std::filesystem::remove(folder_.native() / "log");
    EXPECT_FALSE(must_wait());
}

} // namespace
} // namespace halvesta
