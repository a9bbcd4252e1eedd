// Downloads that are ended at random moments, and continued. Each repetition picks other moments:
//   ferrant_tests --gtest_filter='*crashes*' --gtest_repeat=100 --gtest_shuffle
#include "download/player/played_content.h"
#include "download/tasks/progress/cfgfile_manager.h"
#include "platform/files/path.h"
#include "plugin_support/base/exceptions.h"
#include "plugin_support/files/paths.h"
#include "plugin_support/text/hex.h"
#include "support/running_program.h"
#include "support/small_volume.h"

#include <chrono>
#include <gmock/gmock.h>
#include <random>
#include <thread>

namespace ferrant {
namespace {

namespace fs = std::filesystem;
using std::chrono::steady_clock;
using testing::ElementsAre;

enum class crash { kill, power_cut };

class crashes : public testing::TestWithParam<crash> {
protected:
    void SetUp() override {
        if (GetParam() == crash::power_cut) {
            volume_.emplace("ext4", 64 << 20);
            if (!*volume_) GTEST_SKIP() << "mounting is not allowed here";
        }
        folder_ = (volume_ ? volume_->native() : scratch_.native()) / "downloads";
    }

    // Plays a download once undisturbed, to learn how long it takes, and again with up to three crashes.
    void play_with_crashes(std::uint64_t size, const std::string& options) {
        size_ = size;
        options_ = options;
        SCOPED_TRACE(std::to_string(size) + ' ' + options);
        empty_folder();
        const steady_clock::duration duration = play_to_the_end();
        empty_folder();
        for (int i = 0; i < 3 && !HasFailure(); ++i) {
            ASSERT_NO_FATAL_FAILURE(crash_after(duration * (random_() % 1000) / (1000 << i)));
            if (fs::exists(file(""))) return expect_right_file();
            expect_sound_progress();
        }
        play_to_the_end();
    }

    std::mt19937_64 random_{static_cast<std::uint64_t>(testing::UnitTest::GetInstance()->random_seed())};

private:
    fs::path file(const std::string& suffix) const { return folder_ / ("file" + suffix); }

    void empty_folder() {
        fs::remove_all(folder_);
        fs::create_directory(folder_);
        saved_.clear();
        ASSERT_TRUE(!volume_ || volume_->remount()); // or a power cut would bring the old files back
    }

    // The small cache makes for many flushes and saves.
    std::string command() {
        const std::string program =
            platform::native_path(plugin_support::get_exe_dir() + "play_download").value();
        return "'" + program + "' '" + file("").string() + "' " + std::to_string(size_) + ' ' + options_ +
               " seed=" + std::to_string(random_()) +
               " CFileIoSystemImp.buffer_size=2 CFileIoSystemImp.flush_threshold=1";
    }

    // Returns the time that the download took.
    steady_clock::duration play_to_the_end() {
        std::optional<running_program> player(command());
        player->find_line("");
        const auto start = steady_clock::now();
        const std::string ending = player->find_line("");
        const auto duration = steady_clock::now() - start;
        player.reset();

        // It fetches no byte that was saved.
        EXPECT_EQ(ending,
                  "completed " + std::to_string(size_ - saved_.total_length()) + ' ' + right_ids() + '\n');
        EXPECT_TRUE(!volume_ || (volume_->cut_power() && volume_->remount())); // what is complete stays so
        EXPECT_THAT(names_on_disk(folder_), ElementsAre("file"));
        expect_right_file();
        return duration;
    }

    void crash_after(steady_clock::duration delay) {
        {
            running_program player(command());
            player.find_line("");
            std::this_thread::sleep_for(delay);
            ASSERT_TRUE(!volume_ || volume_->cut_power());
            player.kill_now();
        }
        ASSERT_TRUE(!volume_ || volume_->remount());
    }

    // Returns true if a power cut has spoilt the files of a small download that had saved nothing yet.
    bool must_start_over() const {
        if (!volume_ || size_ > 1 << 20 || !saved_.ranges().empty()) return false;
        if (!fs::exists(file(".vq.cfg"))) return true;
        try {
            cfgdata_info record;
            decode_cfg(content_on_disk(file(".vq.cfg")), record);
            return false;
        } catch (const plugin_support::file_exception&) {
            return true;
        }
    }

    void expect_sound_progress() {
        if (must_start_over()) return;
        if (!fs::exists(file(".vq.cfg"))) {
            EXPECT_FALSE(fs::exists(file(".vq"))) << "a data file without its progress file";
            EXPECT_EQ(saved_, range_queue());
            return;
        }
        cfgdata_info record;
        decode_cfg(content_on_disk(file(".vq.cfg")), record);
        EXPECT_TRUE(record.ranges.downloaded.contains(saved_)) << "progress was lost";
        saved_ = record.ranges.downloaded;

        const std::string data = content_on_disk(file(".vq"));
        for (const range& r : saved_.ranges())
            EXPECT_TRUE(r.end() <= data.size() && data.substr(r.pos(), r.length()) == content_.copy(r))
                << "wrong bytes between " << r.pos() << " and " << r.end();
    }

    void expect_right_file() const { EXPECT_TRUE(content_on_disk(file("")) == content_.copy({0, size_})); }

    // Returns the CID and the GCID as the player prints them.
    std::string right_ids() const {
        const content_id cid = *calc_cid(size_, [&](range sample, void* buffer) {
            return content_.copy(sample).copy(static_cast<char*>(buffer), sample.length()) != 0;
        });
        const std::vector<content_id> bcids = content_.bcids(size_);
        const content_id gcid = sha1_buffer(bcids.data(), bcids.size() * sizeof(content_id));
        return plugin_support::bytes20_to_hex_lower(&cid) + ' ' + plugin_support::bytes20_to_hex_lower(&gcid);
    }

    const scratch_folder scratch_;
    std::optional<small_volume> volume_; // only for power cuts
    fs::path folder_;
    const played_content content_{1};
    std::uint64_t size_ = 0;
    std::string options_;
    range_queue saved_; // what the progress file named after the last crash
};

TEST_P(crashes, leave_a_download_that_continues_to_the_right_file) {
    play_with_crashes(5'000'000 + random_() % 5'000'000, "max_stretch=700000");
    play_with_crashes(2'000'000 + random_() % 1'000'000, "hub_bcids=1 max_stretch=30000 max_piece=5000");
    play_with_crashes(1'000'000 + random_() % 2'000'000, "size_known=0 sources=1 in_order=1");
    play_with_crashes(1 + random_() % 20'000, ""); // ends mostly while its files are created or finished
}

INSTANTIATE_TEST_SUITE_P(, crashes, testing::Values(crash::kill, crash::power_cut), [](const auto& run) {
    return run.param == crash::kill ? "by_kill" : "by_power_cut";
});

} // namespace
} // namespace ferrant
