#include "download/tasks/content_ids/hub_bcid_record.h"
#include "download/tasks/content_ids/sample_file.h"
#include "plugin_support/base/exceptions.h"
#include "plugin_support/text/hex.h"
#include "support/scratch_folder.h"

#include <gmock/gmock.h>

namespace ferrant {
namespace {

using testing::ElementsAre;
using testing::Key;

constexpr std::uint64_t KiB = 1024, MiB = 1024 * KiB;

std::string hex(const content_id& id) {
    return plugin_support::bytes20_to_hex_lower(id.data());
}

TEST(content_ids, block_size_doubles_up_to_two_megabytes) {
    const std::pair<std::uint64_t, std::uint64_t> cases[] = {
        {0, 256 * KiB},   {1, 256 * KiB},           {128 * MiB, 256 * KiB}, {128 * MiB + 1, 512 * KiB},
        {512 * MiB, MiB}, {512 * MiB + 1, 2 * MiB}, {10240 * MiB, 2 * MiB}};
    for (const auto& [file_size, block_size] : cases) EXPECT_EQ(calc_block_size(file_size), block_size);
}

// The expected ids come from Python, for d = sample_file(n):
//   cid  = sha1(d if n < 76800 else d[:25600] + d[n // 3:][:25600] + d[-25600:])
//   gcid = sha1(b"".join(sha1(d[i:i + 262144]).digest() for i in range(0, n, 262144)))
TEST(content_ids, equal_those_of_another_implementation) {
    const struct {
        std::uint64_t size;
        const char *cid, *gcid;
    } cases[] = {
        {0, "da39a3ee5e6b4b0d3255bfef95601890afd80709", "da39a3ee5e6b4b0d3255bfef95601890afd80709"},
        {1, "5ba93c9db0cff93f52b521d7420e43f6eda2784f", "7ab8dc8456c25f132551f157c77a1888ef918fac"},
        {76'799, "91e69caecdeb663287d867c44b4943ad3a1b2d8a", "4f367357ec186f28a031d4279d43f0bdf396577c"},
        {76'800, "131cf1edad7f57fec6ae1e4f5af471b95cf304d7", "a52a4310a297c276b5d5ce52cd63da23c308cb8a"},
        {1'000'000, "31e449204c94b0c801fc6707bb5725a20e07df8e", "034871a0ae0c6c18b56b4966a50bc30b5bd9987d"},
    };
    const scratch_folder folder;
    for (const auto& [size, cid, gcid] : cases) {
        const std::string content = sample_file(size);
        folder.write("file", content);
        EXPECT_EQ(hex(calc_cid_of_path(folder.path("file"), 0)), cid) << size;

        bcids_info bcids(calc_block_size(size));
        for (std::uint32_t index = size ? bcids.block_index(size - 1) + 1 : 0; index-- > 0;) {
            const range block = bcids.block_range(index, size);
            bcids.set(index, sha1_buffer(&content[block.pos()], block.length()));
        }
        EXPECT_EQ(hex(calc_gcid(bcids)), gcid) << size;
    }
}

TEST(content_ids, cid_needs_every_sample_and_nothing_behind_the_size) {
    const scratch_folder folder;
    folder.write("file", sample_file(1'003'520)); // as long as an unfinished data file
    EXPECT_EQ(hex(calc_cid_of_path(folder.path("file"), 1'000'000)),
              "31e449204c94b0c801fc6707bb5725a20e07df8e");
    EXPECT_THROW(calc_cid_of_path(folder.path("file"), 1'003'521), plugin_support::file_exception);
    EXPECT_FALSE(calc_cid(100'000, [](range sample, void*) { return sample.pos() == 0; }));

    range_queue at_hand(range_list{{0, 25'600}, {33'333, 25'600}, {74'400, 25'600}});
    EXPECT_TRUE(cid_ranges_covered(100'000, at_hand));
    at_hand.remove_range({58'932, 1});
    EXPECT_FALSE(cid_ranges_covered(100'000, at_hand));
}

TEST(bcids_info, erases_the_blocks_that_ranges_touch) {
    bcids_info bcids(100);
    for (std::uint32_t index = 0; index < 8; ++index) bcids.set(index, {});
    bcids.erase_overlapping(range_list{{100, 100}, {399, 2}, {799, range::open}});
    EXPECT_THAT(std::vector(bcids.begin(), bcids.end()), ElementsAre(Key(0), Key(2), Key(5), Key(6)));
}

TEST(hub_bcid_record, compares_bcids_only_for_the_file_that_they_fit) {
    const content_id ids[] = {{1}, {2}, {3}};
    hub_bcid_record hub;
    hub.fill(gcid_from_one_server, ids, 100);
    EXPECT_TRUE(hub.has_bcids_for(201, 100));
    EXPECT_TRUE(hub.has_bcids_for(300, 100));
    EXPECT_FALSE(hub.has_bcids_for(200, 100));
    EXPECT_FALSE(hub.has_bcids_for(301, 100));
    EXPECT_FALSE(hub.has_bcids_for(600, 200));

    bcids_info calculated(100);
    calculated.set(0, ids[0]);
    calculated.set(1, ids[2]);
    calculated.set(3, ids[2]);
    const auto [matched, mismatched] = hub.partition(calculated);
    EXPECT_THAT(std::vector(matched.begin(), matched.end()), ElementsAre(Key(0)));
    EXPECT_THAT(std::vector(mismatched.begin(), mismatched.end()), ElementsAre(Key(1), Key(3)));

    hub.discard();
    EXPECT_FALSE(hub.has_bcids_for(300, 100));
    EXPECT_EQ(hub.get_gcid_level(), gcid_from_one_server);
}

TEST(hub_bcid_record, does_not_mix_answers_about_different_files) {
    const content_id earlier[] = {{7}, {8}}, later[] = {{1}, {2}, {3}};
    hub_bcid_record hub;
    hub.fill(gcid_from_peers, earlier, 100);
    hub.fill(gcid_from_peers, later, 100);
    hub.fill(gcid_from_peers, {}, 0);
    EXPECT_TRUE(hub.has_bcids_for(300, 100));

    bcids_info calculated(100);
    calculated.set(0, later[0]);
    EXPECT_EQ(hub.partition(calculated).matched, calculated);
}

} // namespace
} // namespace ferrant
