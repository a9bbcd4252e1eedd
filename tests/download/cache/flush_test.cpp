// Writing: when flushes start, what they write and report, and how writers are held back.
#include "download/cache/fake_disk.h"

namespace brundle {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

// The two settings count in units of 256 pages, or 1 MiB: the values 1 and 2 appear below as a
// threshold of 256 pages and a limit of 512. Both files exist from the start, since the fake disk
// refuses to open a file it doesn't hold.
struct flush : testing::Test, fake_disk_fixture {
    flush()
        : fake_disk_fixture(
              {{"CFileIoSystemImp/flush_threshold", "1"}, {"CFileIoSystemImp/buffer_size", "2"}}) {
        disk.files = {{"a", ""}, {"b", ""}};
    }

    range_list writes() const { return disk.under_way(io_type::write); }
    void write_pages(unit_id unit, page_index first, page_index end) const {
        write(unit, content, first * page, end * page);
    }

    static constexpr std::uint64_t threshold = 256, limit = 512; // pages
    // The content is four times as long as the limit, so writing all of it forces the source to
    // wait for the disk.
    static inline const std::string content = random_bytes(2048 * page);
    unit_id unit = 0;
};

// Exactly 256 full pages and one byte in page 300 start nothing; the next full page does. Page 300
// is left out, so two separate writes start, for pages 0 to 255 and for page 400.
TEST_F(flush, starts_above_the_threshold_and_skips_partly_filled_pages) {
    run([&] {
        unit = open(0, "a");
        write_pages(unit, 0, threshold);
        write(unit, content, 300 * page, 300 * page + 1);
        EXPECT_THAT(writes(), IsEmpty());
        write_pages(unit, 400, 401);
        EXPECT_THAT(writes(), ElementsAre(page_bytes(0, threshold), page_bytes(400)));
        disk.end(disk.transfers.begin());
    });
    // A new run is needed for the completion of the first write to arrive. The second write is
    // still under way, and the report waits for both.
    run([&] { EXPECT_EQ(sink->flush_reports, 0); });
    drain();
    EXPECT_EQ(sink->flush_reports, 1);
    EXPECT_EQ(sink->flushed, spans({{0, threshold * page}, {400 * page, 401 * page}}));
}

// The size cuts the first write at 5000, and the second one changes nothing because its bytes are
// valid. After the discard, the two pages in the file hold zeros at 0 to 100, 200 to 300 and 5000
// to 8192. The report names only the valid bytes, not these zeros.
TEST_F(flush, a_forced_one_writes_zeros_for_all_that_is_not_valid) {
    run([&] {
        unit = open(5'000, "a");
        write(unit, content, 100, 6'000);
        write(unit, random_bytes(200, 2), 100, 200); // valid already
        discard(unit, spans({{200, 300}}));
        cache->FlushUnit(unit);
    });
    drain();
    EXPECT_EQ(sink->flushed, spans({{100, 200}, {300, 5'000}}));
    std::string expected(2 * page, 0);
    expected.replace(100, 100, content, 100, 100).replace(300, 4'700, content, 300, 4'700);
    EXPECT_TRUE(disk.files["a"] == expected);
}

// A page must not have two writes under way, so the second flush can start nothing and reports at
// once without ranges. The page is written again after the first write has ended. The fake disk
// also checks that bytes 100 to 200 don't get into the memory of the running write.
TEST_F(flush, a_forced_one_comes_back_for_a_page_that_was_being_written) {
    run([&] {
        unit = open(0, "a");
        write(unit, content, 0, 100);
        cache->FlushUnit(unit);
        write(unit, content, 100, 200);
        cache->FlushUnit(unit);
        EXPECT_EQ(sink->flush_reports, 1); // an empty one
        EXPECT_THAT(writes(), ElementsAre(page_bytes(0)));
    });
    drain();
    EXPECT_EQ(sink->flushed, spans({{0, 200}}));
}

// The unit starts with size 0, which leaves its end open. Setting 5000 cuts off the bytes beyond
// and makes the unit complete, so page 1 is written without another call to FlushUnit, although it
// is only partly filled.
TEST_F(flush, a_unit_that_completes_meanwhile_is_flushed_again) {
    run([&] {
        unit = open(0, "a");
        write_pages(unit, 0, 1);
        cache->FlushUnit(unit);
        write(unit, content, page, 6'000);
        cache->SetUnitSize(unit, 5'000);
    });
    drain();
    EXPECT_EQ(sink->flushed, spans({{0, 5'000}}));
}

// The 40 pages are retried as 32 and 8, and the 8 as single pages. Eight failures at the end give
// one unit error. Pages 0 to 31 did reach the disk, yet only page 50 of the other unit is
// reported, and a later flush of the failed unit starts nothing.
TEST_F(flush, a_failing_write_is_tried_in_ever_smaller_parts_and_then_given_up) {
    run([&] {
        const unit_id units[] = {unit = open(0, "a"), open(0, "b")};
        write_pages(units[0], 0, 40);
        write_pages(units[1], 50, 51);
        cache->FlushUnits(2, units);
        disk.end(disk.transfers.begin(), platform::disk_full, 0);
        disk.end_all();
    });
    run([&] {
        EXPECT_THAT(writes(), ElementsAre(page_bytes(0, 32), page_bytes(32, 8)));
        disk.end(disk.transfers.begin());
        disk.end_all(platform::disk_full);
    });
    run([&] { EXPECT_EQ(writes().size(), 8u); });
    drain(platform::disk_full);
    EXPECT_THAT(sink->unit_errors, ElementsAre(platform::disk_full));
    EXPECT_EQ(sink->flushed, range_queue(page_bytes(50)));
    run([&] {
        cache->FlushUnit(unit);
        EXPECT_THAT(writes(), IsEmpty());
    });
}

// Of ten pages five and a half are moved, so the rest starts again at page 5 and repeats the half
// page. A write that moves less than one page makes no progress and ends in a unit error, even
// though the disk gave none.
TEST_F(flush, a_short_write_goes_on_at_the_last_whole_page) {
    run([&] {
        unit = open(0, "a");
        write_pages(unit, 0, 10);
        cache->FlushUnit(unit);
        disk.end(disk.transfers.begin(), 0, 5 * page + page / 2);
    });
    run([&] {
        EXPECT_THAT(writes(), ElementsAre(page_bytes(5, 5)));
        disk.end(disk.transfers.begin(), 0, page - 1);
    });
    drain();
    EXPECT_THAT(sink->unit_errors, ElementsAre(250));
}

// By default `has_begun` answers false, so closing the file aborts the write with no byte moved.
// That abort must not count as a disk error. Page 0 is declared valid in the new file, so only
// page 1 is still owed.
TEST_F(flush, writes_that_a_detach_aborts_go_to_the_next_file_unless_it_holds_their_bytes) {
    disk.files["b"] = content.substr(0, page);
    run([&] {
        unit = open(0, "a");
        write_pages(unit, 0, 2);
        cache->FlushUnit(unit);
        cache->DetachUnitFile(unit);
        attach(unit, "b", page_bytes(0));
    });
    drain();
    EXPECT_THAT(sink->unit_errors, IsEmpty());
    EXPECT_EQ(sink->flushed, range_queue(page_bytes(1)));
    EXPECT_TRUE(disk.files["b"] == content.substr(0, 2 * page));
}

// Bytes 0 to 100 are only in the file, and writing the page without them would put zeros in their
// place. So the flush first reads the page. If that read fails, the unit gets the error, but the
// next flush tries the read again.
TEST_F(flush, an_edge_page_is_not_written_until_its_known_bytes_were_read) {
    disk.files["a"] = content.substr(0, 100);
    run([&] {
        unit = open(200, "a", spans({{0, 100}}));
        write(unit, content, 100, 200);
        cache->FlushUnit(unit);
    });
    drain(platform::io_device_error);
    EXPECT_THAT(sink->unit_errors, ElementsAre(platform::io_device_error));
    run([&] {
        cache->FlushUnit(unit);
        EXPECT_THAT(writes(), IsEmpty());
    });
    drain();
    EXPECT_EQ(sink->readable, spans({{0, 200}}));
    EXPECT_EQ(sink->flushed, spans({{0, 200}}));
    EXPECT_EQ(disk.files["a"].substr(0, 200), content.substr(0, 200));
}

// The write makes the unit complete, so no call to FlushUnit is needed. Page 0 still has to wait
// for the read of its first 100 bytes.
TEST_F(flush, a_complete_unit_is_flushed_when_its_edge_pages_were_read) {
    disk.files["a"] = content.substr(0, 100);
    run([&] { write(open(5'000, "a", spans({{0, 100}})), content, 100, 5'000); });
    drain();
    EXPECT_EQ(sink->flushed, spans({{0, 5'000}}));
}

TEST_F(flush, a_sink_may_close_its_unit_and_another_that_is_still_to_be_reported) {
    const auto other_sink = platform::make_object<recording_sink>();
    unit_id units[2];
    // Both sinks share the hook, so the outcome doesn't depend on which is told first. It closes
    // both units and opens new ones while reports are being sent; the closed unit that was not yet
    // reported must get no report, and the new units must not receive it.
    sink->before_flushed = other_sink->before_flushed = [&] {
        cache->CloseUnits(2, units);
        open(0, "a");
        open(0, "b");
    };
    run([&] {
        units[0] = open(0, "a");
        cache->OpenEmptyUnit(other_sink.get(), 0, &units[1]);
        attach(units[1], "b");
        for (const unit_id id : units) write_pages(id, 0, 1);
        cache->FlushUnits(2, units);
    });
    drain();
    EXPECT_EQ(sink->flush_reports + other_sink->flush_reports, 1);
    EXPECT_EQ(sink->flushed.total_length() + other_sink->flushed.total_length(), page);
}

TEST_F(flush, data_without_a_file_fills_the_cache_until_a_discard_or_a_close_makes_room) {
    // Exactly 512 pages still leave the cache accepting data; page 513 ends that. The waiter is
    // registered twice but must be called once. In the second round pages 0 to 511 are valid
    // already, so only the last page takes up room again.
    const auto fill = [&] {
        write_pages(unit, 0, limit);
        EXPECT_EQ(cache->CanAcceptData(), 1);
        write_pages(unit, limit, limit + 1);
        EXPECT_EQ(cache->CanAcceptData(), 0);
        cache->AdviseSpaceWaiter(waiter.get());
        cache->AdviseSpaceWaiter(waiter.get());
    };
    run([&] {
        unit = open_empty(0);
        fill();
        discard(unit, page_bytes(limit));
    });
    run([&] {
        EXPECT_EQ(waiter->calls, 1);
        fill();
        cache->CloseUnit(unit);
    });
    run([&] { EXPECT_EQ(waiter->calls, 2); });
}

TEST_F(flush, a_waiter_that_an_earlier_one_removes_is_not_called) {
    const auto removed = platform::make_object<space_waiter>();
    // The first waiter changes the list of waiters while it is being gone through, and the change
    // has to take effect at once.
    waiter->on_writable = [&] { cache->UnadviseSpaceWaiter(removed.get()); };
    run([&] {
        cache->AdviseSpaceWaiter(waiter.get());
        cache->AdviseSpaceWaiter(removed.get());
        cache->FlushUnit(open(0, "a"));
    });
    EXPECT_EQ(waiter->calls, 1);
    EXPECT_EQ(removed->calls, 0);
}

// Pieces that never fill a page must not block the writer for ever either.
TEST_F(flush, a_source_faster_than_the_disk_stays_within_the_limit) {
    // Pieces of 10 bytes leave each page partly filled, and a flush at the threshold skips such
    // pages. The cache must write them all the same once it is full, or the waiter would never be
    // called. One page above the limit is allowed, because at exactly 512 pages data is still
    // accepted.
    for (const std::uint64_t piece : {page, std::uint64_t{10}}) {
        std::uint64_t position = 0;
        waiter->on_writable = [&] {
            for (; position < content.size() && cache->CanAcceptData(); position += page) {
                write(unit, content, position, position + piece);
                EXPECT_LE(page_memory::live_pages(), limit + 1);
            }
            if (position < content.size()) cache->AdviseSpaceWaiter(waiter.get());
        };
        run([&] {
            unit = open(0, "a");
            waiter->on_writable();
            EXPECT_EQ(position, (limit + 1) * page);
        });
        drain();
        EXPECT_EQ(position, content.size());
        run([&] { cache->CloseUnit(unit); });
    }
}

// Inverting twice gives the original byte, so one function serves both directions. The data is
// changed in place.
struct inverting_hook : platform::com_object<IFileIoHook> {
    HRESULT OnWritePage(std::uint64_t, std::uint32_t length, void* data) override {
        for (char& byte : std::span(static_cast<char*>(data), length)) byte = static_cast<char>(~byte);
        return S_OK;
    }
    HRESULT OnReadPage(std::uint64_t position, std::uint32_t length, void* data) override {
        return OnWritePage(position, length, data);
    }
};

TEST_F(flush, a_hook_changes_what_is_in_the_file_but_not_what_readers_get) {
    run([&] {
        unit = open(0, "a");
        cache->SetUnitHook(unit, platform::make_object<inverting_hook>().get());
        write_pages(unit, 0, 1);
        cache->FlushUnit(unit);
    });
    drain();
    EXPECT_EQ(disk.files["a"][0], static_cast<char>(~content[0]));
    // Readers still get the original bytes from memory. Attaching the file with page 0 declared
    // valid drops the page from memory, so the next read returns an empty string and the bytes
    // come back from the disk through OnReadPage.
    run([&] {
        EXPECT_EQ(read(unit, {0, 10}), content.substr(0, 10));
        attach(unit, "a", page_bytes(0));
        EXPECT_EQ(read(unit, {0, 10}), "");
    });
    drain();
    run([&] { EXPECT_EQ(read(unit, {0, 10}), content.substr(0, 10)); });
}

} // namespace
} // namespace brundle
