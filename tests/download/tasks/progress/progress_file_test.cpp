#include "download/tasks/frame_test.h"
#include "download/tasks/progress/progress_saver.h"
#include "platform/error.h"
#include "plugin_support/base/exceptions.h"
#include "support/scratch_folder.h"
#include "support/small_volume.h"

#include <optional>

namespace ferrant {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;
using enum cfgfile_manager::access;

template <class Action>
std::int32_t error_of(Action action) {
    try {
        action();
        return platform::no_error;
    } catch (const plugin_support::file_exception& failure) {
        return failure.code();
    }
}

TEST(cfgfile_manager, reports_the_systems_errors) {
    const scratch_folder folder;
    const std::string path = folder.path("a.vq.cfg");
    const cfgdata_info record;
    EXPECT_EQ(error_of([&] { cfgfile_manager(path, read_write); }), platform::file_not_found);
    {
        const cfgfile_manager writer(path, record);
        EXPECT_EQ(error_of([&] { cfgfile_manager(path, record); }), platform::file_exists);
        EXPECT_EQ(error_of([&] { cfgfile_manager(path, read_write); }), platform::sharing_violation);
        EXPECT_EQ(error_of([&] { cfgfile_manager(path, read_only).write_cfg(record); }),
                  platform::access_denied);
        EXPECT_EQ(error_of([&] { delete_cfg_file(path); }), platform::sharing_violation);
    }
    delete_cfg_file(path);
    EXPECT_THAT(names_on_disk(folder.native()), IsEmpty());
}

TEST(cfgfile_manager, keeps_the_record_of_100_gigabytes) {
    cfgdata_info written, read;
    written.file_size = std::uint64_t{100} << 30;
    written.set_block_size(calc_block_size(written.file_size));
    for (std::uint32_t index = 0; index < 51'200; ++index) {
        const range block = written.verified_bcids.block_range(index, written.file_size);
        written.verified_bcids.set(index, sha1_buffer(&index, sizeof index));
        written.ranges.downloaded.add_range({block.pos(), block.length() - 1});
    }
    written.ranges.range_map("http://a/") = written.ranges.downloaded;

    const scratch_folder folder;
    cfgfile_manager(folder.path("a.vq.cfg"), read).write_cfg(written);
    cfgfile_manager(folder.path("a.vq.cfg"), read_write).read_cfg(read);
    EXPECT_TRUE(read.ranges == written.ranges);
    EXPECT_TRUE(read.calculator.get_bcids() == written.verified_bcids);
}

// The record's name tells which save the file holds.
class progress_saver_test : public frame_test {
protected:
    ~progress_saver_test() override {
        run([&] { saver.reset(); });
    }

    void open(const std::string& file) {
        path = file;
        record.name = "created";
        run([&] {
            saver.emplace(cfgfile_manager(path, record), record,
                          [&](task_error e) { failures.push_back(e); });
        });
    }

    std::string saved_name() const {
        cfgdata_info read;
        cfgfile_manager(path, read_only).read_cfg(read);
        return read.name;
    }

    void run_until(const std::function<bool()>& condition) {
        for (bool met = false; !met;) run([&] { met = condition(); });
    }

    const scratch_folder folder;
    std::string path;
    cfgdata_info record;
    std::optional<progress_saver> saver;
    std::vector<task_error> failures;
};

TEST_F(progress_saver_test, puts_a_save_off_until_enough_bytes_are_confirmed) {
    for (const int bytes_short : {1, 0}) {
        open(folder.path(std::to_string(bytes_short)));
        run([&] {
            const std::uint64_t due = 256 * encode_cfg(record).size();
            record.name = "changed";
            saver->save_later(due / 2);
            saver->save_later();
            saver->save_later(due / 2 - bytes_short);
            record.name = "too new";
            saver->save_later();
            saver.reset(); // waits for a save under way, and writes no other
        });
        EXPECT_EQ(saved_name(), bytes_short ? "created" : "changed");
    }
}

TEST_F(progress_saver_test, saves_asked_for_during_one_follow_as_one) {
    open(folder.path("a.vq.cfg"));
    run([&] {
        for (const char* name : {"first", "skipped", "last"}) {
            record.name = name;
            saver->save_now();
        }
    });
    run_until([&] {
        const std::string name = saved_name();
        EXPECT_NE(name, "skipped");
        return name == "last";
    });
    EXPECT_THAT(failures, IsEmpty());
}

TEST_F(progress_saver_test, writes_an_owed_save_on_request_and_goes_on_afterwards) {
    open(folder.path("a.vq.cfg"));
    run([&] {
        record.name = "not owed";
        saver->write_owed_save();
        EXPECT_EQ(saved_name(), "created");
        saver->save_now();
        record.name = "owed";
        saver->save_later();
        saver->write_owed_save();
        EXPECT_EQ(saved_name(), "owed");
        record.name = "later";
        saver->save_now();
    });
    run_until([&] { return saved_name() == "later"; });
}

TEST_F(progress_saver_test, reports_failed_saves_and_keeps_the_older_file) {
    const small_volume volume("tmpfs");
    if (!volume) GTEST_SKIP() << "mounting is not allowed here";
    open(volume.path("a.vq.cfg"));
    const auto fail_a_save = [&] {
        const std::size_t before = failures.size();
        run([&] { saver->save_now(); });
        run_until([&] { return failures.size() > before; });
        run([&] { saver->write_owed_save(); });
        EXPECT_EQ(saved_name(), "created");
    };
    record.name = "changed";

    std::ofstream(volume.native() / "filler") << std::string(small_volume::size, 'x');
    fail_a_save();
    std::filesystem::remove(volume.native() / "filler");
    std::filesystem::create_directory(volume.native() / "~a.vq.cfg.tmp");
    fail_a_save();
    std::filesystem::remove(volume.native() / "~a.vq.cfg.tmp");
    EXPECT_THAT(failures, ElementsAre(error_disk_full, error_cannot_write));

    run([&] { saver->write_owed_save(); });
    EXPECT_EQ(saved_name(), "changed");
    run([&] { saver.reset(); });
}

} // namespace
} // namespace ferrant
