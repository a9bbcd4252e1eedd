// Reading: when and how much is fetched, and when pages are released.
#include "download/cache/fake_disk.h"

namespace brundle {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

// A unit over a file that is valid but for its page 20.
struct reader : fake_disk_fixture {
    explicit reader(const setting_values& settings) : fake_disk_fixture(settings) {
        disk.files["a"] = content;
        run([&] { unit = open(content.size(), "a", spans({{0, 20 * page}, {21 * page, content.size()}})); });
    }

    range_list reads() const { return disk.under_way(io_type::read); }

    // The 5 bytes beyond page 199 give the file a partial last page, number 200.
    static inline const std::string content = random_bytes(200 * page + 5);
    unit_id unit = 0;
};

// No timer ends while a test runs, but that of a fast reader.
struct reading : testing::Test, reader {
    reading()
        : reader({{"zu_file_io_system/wait_time_read", "9000000"},
                  {"zu_file_io_system/wait_time_pre_read", "9000000"},
                  {"zu_file_io_system/up_limit_wait_time_read", "9000000"},
                  {"zu_file_io_system/wait_time_abandon", "9000000"}}) {}
};

TEST_F(reading, fetches_a_window_of_the_valid_pages_that_are_not_cached) {
    run([&] {
        // The range takes in the first byte of page 20, which is not valid, so the answer is
        // nullopt. An empty string means instead that the bytes are valid but have yet to be
        // fetched.
        EXPECT_EQ(read(unit, {19 * page, page + 1}), std::nullopt);
        EXPECT_EQ(read(unit, {10 * page, 1}), "");
        // The window from page 10 has 16 pages, 10 to 25. Page 20 is cut out of it, which leaves
        // 10 pages before the gap and 5 after it.
        EXPECT_THAT(reads(), ElementsAre(page_bytes(10, 10), page_bytes(21, 5)));
    });
    drain();
    run([&] {
        // A read returns the cached part from its start. Page 25 is the last one fetched, so 2
        // pages asked for from its second byte give page - 1 bytes.
        EXPECT_TRUE(read(unit, {25 * page + 1, 2 * page}) == content.substr(25 * page + 1, page - 1));
        EXPECT_THAT(reads(), IsEmpty());
        read(unit, {0, 1});
        read(unit, {0, 1}); // on its way already
        read(unit, {199 * page, 1});
        // The window from page 0 would reach page 15, but pages from 10 on are cached, so 10 are
        // fetched. The one from page 199 ends with the file, after 2 pages.
        EXPECT_THAT(reads(), ElementsAre(page_bytes(0, 10), page_bytes(199, 2)));
    });
    drain();
    EXPECT_EQ(sink->readable, spans({{0, 20 * page}, {21 * page, 26 * page}, {199 * page, content.size()}}));
}

TEST_F(reading, waiting_reads_are_sent_when_they_ask_for_enough) {
    run([&] {
        read(unit, page_bytes(30, 32), 0);
        read(unit, page_bytes(100, 31), 1);
        cache->PreRead(unit, 0, 1);
        EXPECT_THAT(reads(), IsEmpty());
        // The three requests so far come to 32 + 31 + 16 = 79 pages and are held back; the single
        // byte of PreRead counts as a window of 16. This read adds another 16, which makes 95, and
        // all four go out.
        read(unit, page_bytes(150), 0);
        EXPECT_THAT(reads(), ElementsAre(page_bytes(0, 16), page_bytes(30, 32), page_bytes(100, 31),
                                         page_bytes(150, 16)));
    });
}

TEST_F(reading, a_fast_reader_shortens_the_wait_and_a_slow_one_does_not_prolong_it) {
    run([&] {
        read(unit, page_bytes(30), 0);
        // With waits of 9000000 the reads can only go out soon because of this one. It takes along
        // the request made before it and the one made after it, both with 0.
        read(unit, page_bytes(60), 1'000'000);
        read(unit, page_bytes(90), 0);
        EXPECT_THAT(reads(), IsEmpty());
    });
    wait_until([&] { return reads().size() == 3; });
}

TEST_F(reading, a_waiting_reader_is_notified_when_a_rest_read_brings_its_bytes) {
    run([&] {
        read(unit, {0, 10}, 0);
        // The reader's own request is still waiting. Discarding bytes 100 to 200 leaves page 0
        // valid only in part, and the transfer this starts for the page also brings bytes 0 to 10.
        discard(unit, spans({{100, 200}, {50 * page, 50 * page + 1}}));
        disk.end(disk.transfers.begin());
    });
    run([&] { EXPECT_TRUE(sink->readable.contains(range(0, 10))); });
}

TEST_F(reading, a_failed_read_is_reported_without_what_was_discarded_and_can_be_repeated) {
    run([&] {
        read(unit, {0, 1});
        discard(unit, page_bytes(4, 2));
    });
    drain(platform::io_device_error);
    // The window was pages 0 to 15. Pages 4 and 5 were discarded while it was on its way, so the
    // failure is reported for 0 to 3 and 6 to 15 only.
    EXPECT_EQ(sink->unreadable, spans({{0, 4 * page}, {6 * page, 16 * page}}));
    EXPECT_EQ(sink->read_error, platform::io_device_error);
    // A failed read must give back the pages it was to fill, or they would count against the
    // buffer for good.
    EXPECT_EQ(page_memory::live_pages(), 0u);
    run([&] { read(unit, {0, 1}); });
    drain();
    run([&] { EXPECT_EQ(read(unit, {0, 1}), content.substr(0, 1)); });
}

TEST_F(reading, a_late_read_does_not_bring_back_the_old_contents_of_a_page) {
    run([&] {
        unit = open(0, "a", spans({{0, 100}}));
        disk.end_all();
    });
    run([&] {
        cache->SetFlushThreshold(0);
        cache->SetBufferSize(0); // from now on every read releases the clean pages
        // The first read consumes the cached page, which is then released, so the second finds
        // nothing and has to fetch it.
        read(unit, {0, 1});
        EXPECT_EQ(read(unit, {0, 1}), "");
    });

    // That read gets the file's bytes now, and ends after the page was filled, written and released.
    std::list<fake_disk::transfer> late;
    const std::string newer = content.substr(0, 100) + random_bytes(page - 100, 2);
    run([&] {
        ASSERT_EQ(disk.transfers.size(), 1u);
        // While the transfer is kept in this list, the drain below cannot end it, so the write
        // finishes first.
        late.swap(disk.transfers);
        disk.carry_out(late.front());
        write(unit, newer, 100, page);
    });
    drain();
    run([&] {
        EXPECT_TRUE(read(unit, page_bytes(0)) == newer);
        disk.transfers.swap(late);
        disk.end_all();
    });
    // The late transfer has ended with the old bytes, yet the page is not cached: they were
    // dropped. It has to be fetched again and then gives the newer contents.
    run([&] { EXPECT_TRUE(read(unit, page_bytes(0)) == ""); });
    drain();
    run([&] { EXPECT_TRUE(read(unit, page_bytes(0)) == newer); });
}

TEST_F(reading, short_memory_drops_consumed_pages_but_no_pinned_or_unread_ones) {
    run([&] {
        cache->SetFlushThreshold(page);
        cache->SetBufferSize(4 * page);
        cache->PinUnit(unit);
        read(unit, {0, 1});
    });
    drain();
    run([&] {
        read(unit, page_bytes(0, 8));
        // Pages 0 to 7 are consumed and the buffer size of 4 pages is exceeded, but the pin keeps
        // all 16.
        EXPECT_EQ(page_memory::live_pages(), 16u);
        cache->UnpinUnit(unit);
        read(unit, {8 * page, 1});
        // Without the pin the 8 consumed pages go. Pages 8 to 15 stay, although they exceed the
        // limit, because they are not read to their end.
        EXPECT_EQ(page_memory::live_pages(), 8u);
        EXPECT_TRUE(read(unit, page_bytes(8, 8)) == content.substr(8 * page, 8 * page));
        // Now all of them are consumed, and they are dropped only down to the buffer size, not to
        // nothing.
        EXPECT_EQ(page_memory::live_pages(), 4u);
    });
}

TEST(releasing, the_timer_drops_old_pages_but_none_that_is_not_on_the_disk_yet) {
    // The tests of this group build their own reader, because each needs timer settings that
    // differ from those of the fixture above.
    reader test({{"zu_file_io_system/wait_time_abandon", "1"}, {"zu_file_io_system/overdue_time", "1"}});
    test.disk.files["b"] = "";
    unit_id written = 0;
    test.run([&] {
        written = test.open(0, "b");
        test.read(test.unit, {0, 1});
        test.disk.end_all();
        test.write(written, test.content, 0, page);
        test.cache->FlushUnit(written);
        test.write(written, test.content, page, 2 * page);
    });
    // The 16 pages fetched for the other unit grow old and go, read or not. The 2 written ones
    // must stay, as their transfers do not end before the drain; the file's contents at the end
    // prove that neither was lost.
    test.wait_until([] { return page_memory::live_pages() <= 2; });
    test.run([&] { test.cache->FlushUnit(written); });
    test.drain();
    EXPECT_TRUE(test.disk.files["b"] == test.content.substr(0, 2 * page));
}

TEST(releasing, above_twice_the_flush_threshold_the_timer_drops_written_pages_early) {
    reader test(
        {{"zu_file_io_system/wait_time_abandon", "1"}, {"zu_file_io_system/overdue_time", "9000000"}});
    test.disk.files["b"] = "";
    test.run([&] {
        test.cache->SetFlushThreshold(4 * page);
        test.read(test.unit, {0, 1});
        // There are now 16 fetched and 5 written pages, 21 in all, against twice the threshold, 8.
        // The overdue time is long, so age cannot be what releases the 5.
        test.write(test.open(0, "b"), test.content, 0, 5 * page);
    });
    test.drain();
    test.wait_until([] { return page_memory::live_pages() <= 16; });
    test.run([&] { EXPECT_EQ(page_memory::live_pages(), 16u); }); // those that wait for their reader
}

TEST(releasing, the_timer_drops_consumed_pages_of_units_that_are_not_pinned) {
    reader test(
        {{"zu_file_io_system/wait_time_abandon", "1"}, {"zu_file_io_system/overdue_time", "9000000"}});
    unit_id pinned = 0;
    test.run([&] {
        pinned = test.open(0, "a", page_bytes(0, 2));
        EXPECT_EQ(test.cache->PinUnit(pinned), S_OK);
        for (const unit_id unit : {test.unit, pinned}) test.read(unit, {0, 1});
    });
    test.drain();
    test.run([&] {
        // The first unit fetched a window of 16 pages, the pinned one just the 2 that are valid in
        // it.
        EXPECT_EQ(page_memory::live_pages(), 18u);
        for (const unit_id unit : {test.unit, pinned}) test.read(unit, page_bytes(0, 2));
    });
    // Both units have consumed 2 pages. Those of the first go, which leaves 14 + 2; the pinned 2
    // follow only after UnpinUnit, which leaves 14.
    test.wait_until([] { return page_memory::live_pages() <= 16; });
    test.run([&] {
        EXPECT_EQ(page_memory::live_pages(), 16u);
        test.cache->UnpinUnit(pinned);
    });
    test.wait_until([] { return page_memory::live_pages() == 14; });
    test.run([&] {
        test.cache->CloseUnit(pinned);
        EXPECT_EQ(test.cache->PinUnit(pinned), E_UNEXPECTED);
    });
}

} // namespace
} // namespace brundle
