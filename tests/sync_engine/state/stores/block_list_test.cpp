/*
 * Checks the text form of a block list in both directions, and the cutting of a file into ranges
 * of 4 MB that gives each parsed block its place.
 */
#include "sync_engine/state/stores/block_list.h"

#include <gmock/gmock.h>

using plugin_support::range;
using testing::FieldsAre;

namespace halvesta {
namespace {

constexpr std::uint64_t mb = 1 << 20;

TEST(block_list, is_written_in_file_order) {
    // Block 0 has no hash, so its piece is empty and the text begins with a semicolon.
    const block_base blocks[] = {
        {.index = 2, .hash = "\xCC"}, {.index = 0}, {.index = 1, .hash = "\xBB\x01"}};
    EXPECT_EQ(block_list_to_text(blocks), ";bb01;cc");
    EXPECT_EQ(block_list_to_text({}), "");
}

TEST(block_list, has_a_block_for_every_piece_of_its_text) {
    // The 9 MB are cut into 4, 4 and 1. The fourth piece starts at 12 MB, past the end, and gets
    // length 0. Blanks are dropped, and "zz", which is not hex, gives an empty hash.
    EXPECT_THAT(block_list_from_text(" AA ;;bb;zz", 9 * mb),
                testing::ElementsAre(
                    FieldsAre(0, 0, "\xAA", range(0, 4 * mb)), FieldsAre(1, 0, "", range(4 * mb, 4 * mb)),
                    FieldsAre(2, 0, "\xBB", range(8 * mb, mb)), FieldsAre(3, 0, "", range(12 * mb, 0))));
    EXPECT_TRUE(block_list_from_text("", 9 * mb).empty());
    // Chunk 1024 starts at 2^32, so the offset has to be computed in 64 bits.
    EXPECT_EQ(file_chunk_range(1024, 4096 * mb + 1), range(4096 * mb, 1));
}

} // namespace
} // namespace halvesta
