// What becomes of the bytes: verification, repair, stopping, and a disk that fails.
#include "download/tasks/data_file/task_test.h"
#include "plugin_support/host_access/setting.h"

namespace ferrant {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

// Makes four blocks, three whole ones and a short last one. The tests below count on that number.
constexpr std::uint64_t size = 1'000'000;
constexpr range block_0(0, block), block_1(block, block), last_block = range::between(3 * block, size);
constexpr range after_block_1 = range::between(2 * block, size);

class task_blocks : public task_test {
protected:
    task_blocks() { create(size); }

    // Does what error correction does for a block that failed.
    void hold(range r) {
        // Holding alone leaves the bytes that are already stored. Only the discard makes the block
        // missing again.
        files().hold_range(r);
        files().discard_ranges(r);
    }
};

TEST_F(task_blocks, that_fail_name_all_their_sources) {
    run([&] {
        apply_right_bcids(size);
        write({0, block + 10}, "b");
        // Ends exactly at 2 * block. With the 10 bytes from "b" before it, block 1 is now full, so
        // the next write adds nothing and its source is not named.
        write_wrong({block + 10, block - 10}, "a");
        write(block_1, "too late");
    });
    EXPECT_THAT(take_checks(), ElementsAre(block_check{0, true}, block_check{1, false, {"a", "b"}}));
    run([&] { write(after_block_1); });
    // Lets pending work finish first, or the missing message would prove nothing.
    drain();
    EXPECT_FALSE(has_come(message_complete));
}

TEST_F(task_blocks, that_were_accepted_are_checked_again_when_the_hub_answers_late) {
    run([&] {
        write(block_0);
        write_wrong(block_1, "a");
    });
    // Without hub BCIDs a block is accepted with whatever hash it has, so the wrong block 1 counts
    // here too. Only the BCIDs that come next expose it.
    wait_until([&] { return files().record().verified_bcids.size() == 2; });
    run([&] {
        apply_right_bcids(size);
        EXPECT_EQ(files().get_verified_ranges().to_short_string(), text({block_0}));
    });
    EXPECT_THAT(take_checks(), ElementsAre(block_check{0, true}, block_check{1, false, {"a"}}));
}

TEST_F(task_blocks, ignore_hub_bcids_of_another_block_size_or_count) {
    run([&] {
        // The number of ids is right here, but not the block size. The second call has the right
        // block size and one id too few.
        files().apply_hub_bcids(gcid_from_one_server, std::vector<content_id>(4), 2 * block);
        write(block_0);
    });
    wait_until([&] { return files().record().verified_bcids.size() == 1; });
    run([&] {
        files().apply_hub_bcids(gcid_from_one_server, std::vector<content_id>(3), block);
        write(range::between(block, size));
    });
    expect_completion(size);
}

TEST_F(task_blocks, that_failed_are_accepted_when_the_hub_is_no_longer_believed) {
    run([&] {
        files().apply_hub_bcids(gcid_from_one_server, std::vector<content_id>(4), block);
        write({0, size});
    });
    // All four blocks have failed by now. Dropping the BCIDs must accept them without another
    // write.
    EXPECT_EQ(take_checks().size(), 4);
    run([&] { files().discard_hub_bcids(); });
    expect_completion(size);
}

TEST_F(task_blocks, are_hashed_anew_with_another_block_size) {
    run([&] {
        // The argument is a file size, from which the block size follows. For 200 MiB the blocks
        // are larger, so three times `block` fills only one of them.
        files().set_block_size(std::uint64_t{200} << 20);
        write({0, 3 * block});
    });
    wait_until([&] { return files().record().verified_bcids.size() == 1; });
    run([&] {
        // Back to the real size: the hash of the large block is of no use now, and the stored
        // bytes must be hashed again in smaller blocks.
        files().set_block_size(size);
        write(last_block);
    });
    expect_completion(size);
}

TEST_F(task_blocks, lose_their_bcid_with_any_of_their_bytes) {
    run([&] {
        write_wrong({100, 10});
        write({0, 2 * block});
    });
    wait_until([&] { return files().record().verified_bcids.size() == 2; });
    run([&] {
        // Ten bytes are enough to cost block 0 its hash, while the rest of its bytes stay
        // downloaded.
        files().discard_ranges(range(100, 10));
        EXPECT_EQ(missing(), text({{100, 10}, after_block_1}));
        write(after_block_1);
    });
    // Everything but those ten bytes is there, so the file must not complete yet.
    drain();
    EXPECT_FALSE(has_come(message_complete));
    run([&] { write({100, 10}); });
    expect_completion(size);
}

TEST_F(task_blocks, under_repair_are_assembled_for_each_source_and_checked_before_they_are_stored) {
    run([&] {
        apply_right_bcids(size);
        hold(last_block);
        // The first three blocks are stored as usual. The 100 bytes beyond them go to the copy
        // that "a" has of the held block, apart from that of "b".
        write({0, 3 * block + 100}, "a"); // reaches into it
        write_wrong({3 * block, 5000}, "b");
        EXPECT_THAT(files().collect_source_ranges(last_block),
                    ElementsAre(source_ranges{"a", range(3 * block, 100)},
                                source_ranges{"b", range(3 * block, 5000)}));
    });
    EXPECT_EQ(take_checks().size(), 3);
    run([&] {
        write(range::between(3 * block + 5000, size), "b");
        // The copy of "b" is whole, but the block stays missing until a copy has passed its check.
        EXPECT_EQ(missing(), text({last_block}));
    });
    EXPECT_THAT(take_checks(), ElementsAre(block_check{3, false, {"b"}}));
    // The failure of "b" leaves the 100 bytes of "a" untouched, so "a" needs only the rest.
    run([&] { write(range::between(3 * block + 100, size), "a"); });
    EXPECT_THAT(take_checks(), ElementsAre(block_check{3, true}));
    expect_completion(size);
}

TEST_F(task_blocks, that_are_repaired_replace_unchecked_bytes) {
    run([&] {
        apply_right_bcids(size);
        write_wrong({block, 5000});
        // Held without a discard, so the 5000 wrong bytes are still stored when the right copy
        // arrives.
        files().hold_range(block_1);
        write({0, size});
    });
    expect_completion(size);
}

TEST_F(task_blocks, are_settled_with_the_source_that_has_most_of_them) {
    run([&] {
        hold(block_0);
        write_wrong({0, 4000}, "less");
        // This source and the last one have 5000 bytes each, and the earlier one wins the tie. Its
        // bytes 1000 to 6000 are kept, which leaves the gaps checked below.
        write({1000, 5000}, "most");
        write_wrong({9000, 5000}, "as much, but later");
        files().settle_receivers();
        EXPECT_THAT(files().collect_source_ranges(block_0), IsEmpty());
        EXPECT_EQ(missing(), text({{0, 1000}, range::between(6000, size)}));
        files().reset_receivers(false);
        write({0, 1000});
        write(range::between(6000, size));
    });
    expect_completion(size);
}

TEST_F(task_blocks, lose_what_a_dropped_source_has_delivered_of_them_unless_they_are_verified) {
    run([&] {
        apply_right_bcids(size);
        write(block_0, "bad");
        write({block, 100}, "bad");
        write({block + 100, 100}, "good");
        hold(last_block);
        write({last_block.pos(), 100}, "bad");
        write({last_block.pos(), 50}, "good");
    });
    // Block 0 has to be verified before its source is dropped, or it would be lost too.
    EXPECT_THAT(take_checks(), ElementsAre(block_check{0, true}));
    run([&] {
        files().drop_sources({"bad"});
        // Block 0 stays although "bad" sent it. In block 1 only the first 100 bytes go, as the
        // next 100 came from "good". The last block is missing as a whole, since held copies do
        // not count as downloaded.
        EXPECT_EQ(missing(), text({{block, 100}, range::between(block + 200, size)}));
        EXPECT_THAT(files().collect_source_ranges(last_block),
                    ElementsAre(source_ranges{"good", range(last_block.pos(), 50)}));
        write(range::between(block, size), "good");
    });
    expect_completion(size);
}

TEST_F(task_blocks, that_have_failed_can_be_accepted_as_they_are) {
    run([&] {
        files().apply_hub_bcids(gcid_from_one_server, std::vector<content_id>(4), block);
        write(block_0);
    });
    EXPECT_EQ(take_checks().size(), 1);
    run([&] {
        // Nothing has been written to block 1, so it has not failed. The second call for block 0
        // is refused as well, because it is no longer a failed block.
        EXPECT_FALSE(files().accept_failed_block(1));
        EXPECT_TRUE(files().accept_failed_block(0));
        EXPECT_FALSE(files().accept_failed_block(0));
        EXPECT_TRUE(files().is_verified(block_0));
    });
}

TEST_F(task_blocks, from_the_origin_are_compared_with_its_first_copy) {
    run([&] {
        apply_right_bcids(size);
        hold(block_1);
        files().set_origin_url(std::string(origin));
        // This first copy from the origin only sets the standard. The one from the mirror is not
        // compared with it.
        write_wrong(block_1);
        write_wrong(block_1, "mirror");
    });
    EXPECT_FALSE(has_come(message_origin_status));
    run([&] {
        // The same bytes as the first copy give 2 and other bytes give -1. The last copy equals
        // the first again, not the one just before it, and reports the value of the setting, 0.
        write_wrong(block_1);
        write_wrong(block_1, origin, 'y');
        plugin_support::module_setting.set_int64("orig_status", "origin_stable_status", 0);
        write_wrong(block_1);
    });
    for (const int status : {2, -1, 0}) EXPECT_EQ(take(message_origin_status).object, status);
}

TEST_F(task_blocks, of_all_other_sources_can_be_taken_back) {
    run([&] {
        write({0, block + 5000});
        write_wrong({block + 5000, block}, "mirror");
    });
    // The mirror's bytes are on the disk by now, so taking them back must also shrink the saved
    // progress.
    drain();
    run([&] {
        files().keep_only_source(origin);
        EXPECT_EQ(missing(), text({range::between(block + 5000, size)}));
        EXPECT_EQ(files().record().ranges.by_url.size(), 1);
    });
    wait_until([&] { return saved_ranges() == range(0, block + 5000); }); // without a write or a close
    run([&] { write(range::between(block + 5000, size)); });
    expect_completion(size);
}

TEST_F(task_blocks, are_all_on_the_disk_when_a_stop_is_answered) {
    run([&] {
        write({0, 5000});
        files().flush();
        // These bytes miss the first flush, so the stop may be answered only after a second write.
        // The record must then hold all 5100.
        write({5000, 100}); // into a page that is being written
        files().flush();    // which reports at once, and nothing
        files().request_completion();
    });
    take(message_writes_done);
    run([&] { EXPECT_EQ(files().record().ranges.downloaded.to_short_string(), text({{0, 5100}})); });
}

TEST_F(task_blocks, that_are_taken_back_do_not_hold_up_a_stop) {
    run([&] {
        write({0, 5000});
        files().request_completion();
        // The stop is already waiting for these 100 bytes, which will never be written now. It
        // must not wait for them any longer.
        files().discard_ranges(range(0, 100));
    });
    take(message_writes_done);
}

TEST_F(task_blocks, under_repair_are_kept_by_a_stop) {
    run([&] {
        hold(block_1);
        write({block, 5000});
    });
    drain();
    new_task();
    // The block was neither complete nor checked, yet the bytes collected for it are in the saved
    // progress.
    EXPECT_EQ(saved_ranges(), range(block, 5000));
}

TEST_F(task_blocks, that_complete_the_file_still_answer_a_stop) {
    run([&] {
        write({0, size});
        // The bytes that the stop waits for also complete the file, so both messages are due.
        files().request_completion();
    });
    take(message_writes_done);
    take(message_complete);
}

TEST_F(task_blocks, that_cannot_be_written_are_reported_and_never_count_as_downloaded) {
    std::filesystem::remove(folder.native() / "file.vq"); // before the cache has opened it
    run([&] { write({0, size}); });
    expect_file_result(file_operation::write_file, error_cannot_write);
    EXPECT_FALSE(has_come(message_complete));
    // Bytes enter this record only once they are on the disk, so a failed write leaves it empty.
    run([&] { EXPECT_THAT(files().record().ranges.downloaded.ranges(), IsEmpty()); });
}

TEST_F(task_blocks, that_cannot_be_read_back_are_reported) {
    run([&] { write(block_1); });
    drain();
    ASSERT_EQ(continue_task(), no_task_error);
    // The file now ends where block 1 begins, while the continued task still takes that block for
    // downloaded. Hashing it must therefore fail to read.
    std::filesystem::resize_file(folder.native() / "file.vq", block);
    run([&] {
        files().new_bcid_operation();
        files().keep_only_source(origin); // has it hashed again
    });
    expect_file_result(file_operation::read_file, error_cannot_read);
}

TEST_F(task_blocks, whose_progress_cannot_be_saved_are_reported) {
    std::filesystem::rename(folder.native(), folder.native().string() + " moved");
    // A change to the record is enough to start a save, without any bytes written. With the folder
    // renamed, that save has nowhere to go.
    run([&] { files().set_kind_origin({}, {}); });
    expect_file_result(file_operation::write_file, error_cannot_write);
    // Gives the folder its name back, as the fixture still holds the old path.
    std::filesystem::rename(folder.native().string() + " moved", folder.native());
}

} // namespace
} // namespace ferrant
