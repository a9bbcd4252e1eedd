// Whole downloads over the real frame, cache and disk.
#include "download/player/download_player.h"
#include "plugin_support/text/hex.h"
#include "support/running_program.h"
#include "support/scratch_folder.h"
#include "support/small_volume.h"

#include <gmock/gmock.h>

namespace ferrant {
namespace {

using testing::Contains;
using testing::IsEmpty;
using testing::UnorderedElementsAre;
using ending = download_result::ending;

// A cache that is small against the files, so that writers block and blocks are read back from the disk.
const std::vector<setting_value> small_cache{{"CFileIoSystemImp", "buffer_size", 2},
                                             {"CFileIoSystemImp", "flush_threshold", 1}};

// Each path in quoted_files brings its own leading space, so none is added after the script name.
// The loop stops at the first empty string, and the lines are joined as they come, so they match
// ids_of only if find_line keeps their line ends.
std::string ids_by_python(const std::string& quoted_files) {
    running_program python("python3 " CONTENT_IDS_SCRIPT + quoted_files);
    std::string lines;
    for (std::string line; !(line = python.find_line("")).empty();) lines += line;
    return lines;
}

// Gives one lowercase hex line for the CID, one for the GCID, then one per BCID in the order of
// result.bcids. The text is compared as a whole, so this order must be that of the script.
std::string ids_of(const download_result& result) {
    const auto line = [](const content_id& id) {
        return plugin_support::bytes20_to_hex_lower(id.data()) + '\n';
    };
    std::string lines = line(result.cid) + line(result.gcid);
    for (const auto& [index, bcid] : result.bcids) lines += line(bcid);
    return lines;
}

// GoogleTest builds a new fixture for each test, so no test sees the files of another.
class downloads : public testing::Test {
protected:
    // The seed is the size, so two plans of one size start with the same seed unless a test
    // changes it. Copies of a plan share the content through its pointer.
    download_plan plan_for(std::string name, std::uint64_t size) {
        return {.folder = folder.path(""),
                .name = std::move(name),
                .size = size,
                .content = std::make_shared<played_content>(size),
                .max_stretch = 400'000,
                .seed = size};
    }

    // Plans and results are paired by index. The file is looked up under the name in the plan, so
    // this does not suit names that get cut or numbered.
    void expect_finished(const std::vector<download_plan>& plans,
                         const std::vector<download_result>& results) {
        std::string files, ids;
        for (std::size_t i = 0; i < plans.size(); ++i) {
            const std::filesystem::path file = folder.native() / plans[i].name;
            // A failed ASSERT leaves this helper but not the test that called it.
            ASSERT_EQ(results[i].end, ending::completed) << file << ": " << results[i].error;
            EXPECT_TRUE(content_on_disk(file) == plans[i].content->copy({0, plans[i].size})) << file;
            files += " '" + file.string() + "'";
            ids += ids_of(results[i]);
        }
        // One run of the script covers all the files, as their IDs were collected in the same
        // order as their paths.
        EXPECT_EQ(ids, ids_by_python(files));
    }
    void expect_finished(const download_plan& plan, const download_result& result) {
        expect_finished(std::vector{plan}, std::vector{result});
    }

    scratch_folder folder;
};

TEST_F(downloads, at_the_same_time_end_as_the_right_files_with_the_right_ids) {
    const running_host host(small_cache);
    std::vector<download_plan> plans;
    // Each size is played twice, once announced and once unknown, which with the plan for tiny
    // pieces makes 17 downloads.
    for (const std::uint64_t size : {0, 1, 4096, 76'799, 76'800, 262'144, 524'289, 5'000'001}) {
        plans.push_back(plan_for("known " + std::to_string(size), size));
        // This holds for the odd sizes 1, 76'799, 524'289 and 5'000'001, so both kinds of plan
        // occur.
        plans.back().hub_bcids = size % 2 != 0;
        plans.push_back(plan_for("unknown " + std::to_string(size), size));
        plans.back().size_known = false;
    }
    plans.push_back(plan_for("tiny pieces", 300'000));
    plans.back().max_stretch = 3000;
    plans.back().max_piece = 200;

    expect_finished(plans, play_all(host, plans));
    // A data or progress file left behind by a finished download would raise this count above 17.
    EXPECT_EQ(names_on_disk(folder.native()).size(), plans.size());
}

TEST_F(downloads, name_a_wrong_block_with_its_source_and_repair_it) {
    const running_host host(small_cache);
    // These are the first byte, one in the middle and the last byte of the 3'000'000.
    for (const std::uint64_t position : {0, 1'000'000, 2'999'999}) {
        download_plan plan = plan_for(std::to_string(position), 3'000'000);
        plan.hub_bcids = true;
        plan.wrong_byte = position;
        const download_result result = play(host, plan);
        // The file must be right in the end although one source sent a wrong byte, so the block
        // was fetched again.
        expect_finished(plan, result);
        // More than one entry would mean that a right block was blamed or that the repair failed
        // too. The assertion also guards the index below.
        ASSERT_EQ(result.failed_blocks.size(), 1);
        EXPECT_EQ(result.failed_blocks[0].block, position / min_block_size);
        // Several sources may have filled the block, so the wrong one need only be among those
        // named.
        EXPECT_THAT(result.failed_blocks[0].urls, Contains(result.wrong_source));
    }
}

TEST_F(downloads, that_are_stopped_and_continued_fetch_no_byte_twice) {
    const running_host host(small_cache);
    download_plan plan = plan_for("file", 6'000'000);
    plan.stop_after = 700'000;
    std::uint64_t written = 0;
    download_result result;
    // The first turn starts afresh, and the later ones continue with a new seed. The loop leaves
    // in result the first one that did not end as stopped, and its bytes are still to be added to
    // written.
    for (; (result = play(host, plan)).end == ending::stopped; plan.continued = true, ++plan.seed) {
        written += result.bytes_written;
        // Without this limit, a download that lost its progress at each stop could go round
        // forever.
        ASSERT_LE(written, plan.size);
        EXPECT_THAT(names_on_disk(folder.native()), UnorderedElementsAre("file.vq", "file.vq.cfg"));
    }
    expect_finished(plan, result);
    // A sum above the size would mean bytes written twice, and one below it bytes never counted.
    EXPECT_EQ(written + result.bytes_written, plan.size);
}

TEST_F(downloads, fetch_again_what_a_cut_data_file_lacks) {
    const running_host host;
    download_plan plan = plan_for("file", 2'000'000);
    // With the limit at the full size all the bytes get written, yet the download ends as stopped
    // and keeps its data file under the temporary name.
    plan.stop_after = plan.size;
    ASSERT_EQ(play(host, plan).end, ending::stopped);
    // The progress file still names the full 2'000'000 bytes, so the continued download has to
    // notice the shorter data file by itself.
    std::filesystem::resize_file(folder.native() / "file.vq", 777'777);

    plan.stop_after.reset();
    plan.continued = true;
    const download_result result = play(host, plan);
    expect_finished(plan, result);
    // That is 2'000'000 - 777'777 = 1'222'223 bytes, so what lies before the cut is kept.
    EXPECT_EQ(result.bytes_written, plan.size - 777'777);
}

TEST_F(downloads, that_are_whole_when_continued_complete_without_a_write) {
    const running_host host;
    download_plan plan = plan_for("file", 2'000'000);
    plan.stop_after = plan.size;
    ASSERT_EQ(play(host, plan).end, ending::stopped);

    plan.stop_after.reset();
    plan.continued = true;
    const download_result result = play(host, plan);
    expect_finished(plan, result);
    // Completion has to come from what is already on the disk, as no arriving byte can set it off.
    EXPECT_EQ(result.bytes_written, 0);
}

TEST_F(downloads, end_inside_their_folder_whatever_they_are_called) {
    const running_host host;
    // Each turn adds two characters of three bytes, so this ends at exactly 300 bytes, or 304 with
    // the extension. Common Linux file systems allow 255 bytes in a name.
    std::string chinese;
    while (chinese.size() < 300) chinese += "文件";
    for (const std::string& name : {std::string(300, 'a') + ".txt", chinese + ".txt"}) {
        for (int copy = 0; copy < 2; ++copy) { // the second needs a number
            const download_result result = play(host, plan_for(name, 20'000));
            ASSERT_EQ(result.end, ending::completed);
            EXPECT_TRUE(result.path.ends_with(copy == 0 ? ".txt" : "(1).txt")) << result.path;
        }
    }
    // Two names with two copies each make four files, so no copy has replaced another.
    EXPECT_EQ(names_on_disk(folder.native()).size(), 4);
}

TEST_F(downloads, with_a_name_that_was_cut_are_continued_under_the_whole_name) {
    const running_host host;
    // The plan keeps the full 300 bytes, so the continued download must arrive at the same
    // shortened name to find its files.
    download_plan plan = plan_for(std::string(300, 'a'), 1'000'000);
    plan.stop_after = 1;
    ASSERT_EQ(play(host, plan).end, ending::stopped);
    plan.stop_after.reset();
    plan.continued = true;
    EXPECT_EQ(play(host, plan).end, ending::completed);
}

TEST_F(downloads, are_not_continued_with_the_files_of_another_name_that_was_cut_alike) {
    const running_host host;
    download_plan first = plan_for(std::string(300, 'a') + ".part1.rar", 1'000'000);
    download_plan second = plan_for(std::string(300, 'a') + ".part2.rar", 1'000'000);
    // Pointers are used so that the changes reach the two plans themselves and not copies.
    for (download_plan* plan : {&first, &second}) {
        plan->stop_after = 1;
        ASSERT_EQ(play(host, *plan).end, ending::stopped);
        plan->stop_after.reset();
        plan->continued = true;
    }
    // The second goes first, while the files of the first are still there to be mistaken for its
    // own.
    EXPECT_EQ(play(host, second).error, error_progress_file_missing);
    EXPECT_EQ(play(host, first).end, ending::completed);
}

TEST_F(downloads, that_do_not_fit_the_disk_fail_at_creation_and_leave_no_files) {
    for (const char* type : {"tmpfs", "ext4"}) {
        // Declared before the host, the volume is destroyed after it, when no file on it is in use
        // by the host any more.
        const small_volume volume(type);
        // A skip leaves the whole test, so the second type is not tried once the first cannot be
        // mounted.
        if (!volume) GTEST_SKIP() << "mounting is not allowed here";
        // A new ext4 volume has a lost+found directory in its root, so emptiness can be checked
        // only in a folder below.
        std::filesystem::create_directory(volume.native() / "folder");
        const running_host host(small_cache);
        download_plan plan = plan_for("file", 2 * small_volume::size);
        plan.folder = volume.path("folder\\");
        const download_result result = play(host, plan);
        EXPECT_EQ(result.end, ending::failed);
        EXPECT_EQ(result.failed_operation, file_operation::create_file);
        EXPECT_EQ(result.error, error_disk_full);
        EXPECT_THAT(names_on_disk(volume.native() / "folder"), IsEmpty());
    }
}

TEST_F(downloads, can_be_dropped_with_transfers_under_way_and_continued) {
    download_plan plan = plan_for("file", 16'000'000);
    plan.stop_after = 2'000'000;
    // The temporary host ends with this statement, so each later round has to rely on the disk
    // alone.
    ASSERT_EQ(play(running_host(), plan).end, ending::stopped);
    plan.continued = true;
    // The rounds let 1, 3, 9, 27 and 81 empty actions pass, so the players are dropped at quite
    // different stages of their work.
    for (int turns = 1; turns < 100; turns *= 3) {
        const running_host host(small_cache); // it unloads the cache at once, too
        // The players are made and destroyed on the host's thread. The variables stand after the
        // host so that they go first if the test ends early.
        std::optional<download_player> continued, created;
        host.run([&] {
            continued.emplace(plan, [](const download_result&) {});
            created.emplace(plan_for(std::to_string(turns), plan.size), [](const download_result&) {});
        });
        for (int i = 0; i < turns; ++i) host.run([] {});
        host.run([&] {
            continued.reset();
            created.reset();
        });
    }
    plan.stop_after.reset();
    // Whatever the five rounds left on the disk must still be enough to finish with the right
    // content.
    expect_finished(plan, play(running_host(), plan));
}

} // namespace
} // namespace ferrant
