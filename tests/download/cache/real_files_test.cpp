// The cache over the frame's own files.
#include "download/cache/cache_test.h"
#include "interfaces/cache/data_input.h"
#include "interfaces/cache/data_input_events.h"
#include "platform/files/file.h"
#include "support/scratch_folder.h"

namespace brundle {
namespace {

using plugin_support::STRING_EX;
using testing::ElementsAre;

// Both bases have a write. The using declaration makes a plain call mean the one of the cache, so
// make_file has to name the other in full.
struct real_files : testing::Test, scratch_folder, cache_fixture {
    using cache_fixture::write;

    void make_file(std::string_view content = {}) const { scratch_folder::write("data", content); }
    std::string on_disk() const { return content_on_disk(native() / "data"); }

    const std::string file = path("data");
};

TEST_F(real_files, pieces_in_any_order_make_the_file_and_read_back) {
    const std::string content = random_bytes(3'000'001);
    std::vector<std::uint64_t> starts;
    for (std::uint64_t start = 0; start < content.size(); start += 10'007) starts.push_back(start);
    // The generator starts from its default seed, so the order is the same in every run and a
    // failure can be repeated.
    std::ranges::shuffle(starts, std::minstd_rand());
    make_file();
    unit_id unit;
    run([&] {
        cache->SetFlushThreshold(64 * page);
        cache->SetBufferSize(0);
        unit = open(content.size(), file);
    });
    for (const std::uint64_t start : starts) {
        // The threshold of 64 pages is far below the size of the file, so the writer has to let
        // the cache catch up before it hands over the next piece.
        wait_until([&] { return cache->CanAcceptData(); });
        // The last of the 300 pieces starts at 2'992'093 and is cut at the end of the content, to
        // 7'908 bytes.
        run([&] { write(unit, content, start, std::min(start + 10'007, content.size())); });
    }
    run([&] { cache->FlushUnit(unit); });
    wait_until([&] { return sink->flushed == spans({{0, content.size()}}); });
    // The last page is written whole, with zeros after the content, so the file is longer than the
    // unit.
    EXPECT_TRUE(on_disk() == content + std::string(page - content.size() % page, 0));

    std::string back;
    wait_until([&] {
        // A read returns what is cached at that moment, perhaps nothing. Each try therefore asks
        // from the end of what it already has.
        back += read(unit, range::between(back.size(), content.size())).value();
        return back.size() == content.size();
    });
    EXPECT_TRUE(back == content);
}

TEST_F(real_files, a_continued_file_keeps_the_known_bytes_of_its_edge_pages) {
    const std::string content = random_bytes(10'000);
    // The second round opens the unit with size 0; the result must be the same as with the size
    // given.
    for (const std::uint64_t size : {std::uint64_t{10'000}, std::uint64_t{0}}) {
        make_file(std::string(100, 0) + content.substr(100, 8'900)); // it ends inside its last page
        run([&] {
            // The sink is shared by both rounds, so the ranges of the first would otherwise
            // satisfy the wait of the second.
            sink->flushed.clear();
            const unit_id unit = open(size, file, spans({{100, 9'000}}));
            write(unit, content, 0, 100);
            write(unit, content, 9'000, 10'000);
            cache->FlushUnit(unit);
        });
        // Page 1 lies wholly inside the known bytes 100 to 9'000 and is not written again. Pages 0
        // and 2 are, each joined from new bytes and known ones that only the file holds.
        wait_until([&] { return sink->flushed == spans({{0, page}, {2 * page, 10'000}}); });
        EXPECT_TRUE(on_disk() == content + std::string(3 * page - 10'000, 0)) << "size " << size;
    }
}

TEST_F(real_files, a_detached_file_can_be_renamed_and_read_under_its_new_name) {
    const std::string content = random_bytes(20'000);
    make_file();
    unit_id unit;
    run([&] {
        unit = open(content.size(), file);
        write(unit, content, 0, content.size());
        cache->FlushUnit(unit);
    });
    wait_until([&] { return sink->flush_reports == 1; });
    run([&] {
        // The rename fails as long as the unit has the file open, so the detach must come first.
        EXPECT_FALSE(platform::move_file(file, path("final")));
        cache->DetachUnitFile(unit);
        EXPECT_TRUE(platform::move_file(file, path("final")));
        // The flushed ranges are passed on as the valid ones, since the unit has to be told what
        // the file under the new name holds.
        cache->SetUnitFile(unit, STRING_EX(path("final")), range_queue_to_array(sink->flushed), false, true);
        // The empty answer shows that the bytes are not served from memory: they must come from
        // the renamed file.
        EXPECT_EQ(read(unit, {0, content.size()}), "");
    });
    wait_until([&] { return sink->readable == sink->flushed; });
    run([&] { EXPECT_TRUE(read(unit, {0, content.size()}) == content); });
    EXPECT_TRUE(platform::delete_file(path("final"))); // it was not kept open
}

TEST_F(real_files, a_missing_file_fails_reads_and_writes) {
    run([&] {
        const unit_id unit = open(2 * page, file, spans({{0, page}}));
        write(unit, random_bytes(2 * page), page, 2 * page);
        read(unit, {0, 10});
        cache->FlushUnit(unit);
    });
    wait_until([&] { return sink->read_error != 0 && !sink->unit_errors.empty(); });
    // The read and the write fail separately. The read reports its whole valid page, not just the
    // 10 bytes asked for; the write gives one unit error and no flush report.
    EXPECT_EQ(sink->read_error, 250u);
    EXPECT_EQ(sink->unreadable, spans({{0, page}}));
    EXPECT_THAT(sink->unit_errors, ElementsAre(250));
    EXPECT_EQ(sink->flush_reports, 0);
}

TEST_F(real_files, units_close_while_their_transfers_run) {
    const std::string content = random_bytes(256 * page);
    make_file(content);
    for (int round = 0; round < 20; ++round) {
        run([&] {
            const unit_id unit = open(content.size(), file, spans({{100, 128 * page + 100}}));
            // Each round gets id 0 again, so closing frees the id at once, even with transfers of
            // the old unit still under way.
            EXPECT_EQ(unit, 0u);
            // Writes 63 single pages with gaps between them, so that they cannot be joined into
            // one transfer. The bytes are those of the file, which must come out equal however
            // many of them arrive.
            for (std::uint64_t i = 130; i < 256; i += 2) write(unit, content, i * page, (i + 1) * page);
            read(unit, {page, 100 * page});
            cache->FlushUnit(unit);
            cache->CloseUnit(unit);
        });
    }
    // A closed unit's pages may live on until its transfers end, but none may be left over. Nor
    // does the sink hear of any of these transfers.
    wait_until([] { return page_memory::live_pages() == 0; });
    EXPECT_EQ(sink->flush_reports, 0);
    EXPECT_EQ(sink->readable, range_queue());
    EXPECT_TRUE(on_disk() == content);
}

struct input_sink : platform::com_object<IDataInputEvents> {
    HRESULT OnRangeResult(std::int32_t code, std::uint64_t position, std::uint64_t length) override {
        results.emplace_back(code, range(position, length));
        // The result is stored first, so it is there when on_result lets the test go on. That
        // function must be set before any result arrives, as calling an empty std::function
        // throws.
        return on_result(), S_OK;
    }
    HRESULT OnRangesChanged(tagRANGE_ARRAY, tagRANGE_ARRAY) override { return S_OK; }

    std::function<void()> on_result;
    std::vector<std::pair<std::int32_t, range>> results;
};

TEST_F(real_files, a_data_input_announces_what_it_fetched_and_may_be_released_by_its_sink) {
    const std::string content = random_bytes(1 << 20);
    make_file(content);
    const auto listener = platform::make_object<input_sink>();
    com_ptr<IDataInput> input;
    std::string buffer(100, 0);
    std::uint32_t bytes = 1;
    run([&] {
        ASSERT_EQ(cache->CreateDataInput(STRING_EX(file), input.out()), S_OK);
        input->Advise(listener.get());
        // Runs inside the input's own notification: it reads the bytes just announced and then
        // drops the last reference the test holds, so the input must survive until the call
        // returns.
        listener->on_result = [&] {
            EXPECT_EQ(input->Read(0, buffer.data(), 100, 0, &bytes), S_OK);
            input = nullptr;
        };
        EXPECT_EQ(input->Read(0, buffer.data(), 0, 0, &bytes), S_FALSE);
        // The range ends one byte past the end of the file, so it is refused as a whole and not
        // shortened to 99 bytes.
        EXPECT_EQ(input->Read(content.size() - 99, buffer.data(), 100, 0, &bytes), S_FALSE);
        EXPECT_EQ(bytes, IFileIoSystem::not_valid);
        // A valid range that is not cached yet succeeds with 0 bytes. The fetch it starts covers
        // 65'536 bytes, and that whole range is what the listener hears of.
        EXPECT_EQ(input->Read(0, buffer.data(), 100, 1'000'000, &bytes), S_OK);
        EXPECT_EQ(bytes, 0u);
    });
    wait_until([&] { return !input; });
    EXPECT_THAT(listener->results, ElementsAre(std::pair(0, range(0, 65'536))));
    EXPECT_EQ(buffer.substr(0, bytes), content.substr(0, 100));
    // Id 0 is free again, so releasing the input has closed its unit.
    run([&] { EXPECT_EQ(open_empty(0), 0u); });
}

TEST_F(real_files, a_data_input_over_a_missing_file_is_empty) {
    run([&] {
        com_ptr<IDataInput> input;
        ASSERT_EQ(cache->CreateDataInput(STRING_EX(file), input.out()), S_OK);
        // Starts at 1 so that the 0 expected below must have been set by the call.
        std::uint64_t size = 1;
        input->GetFileSize(&size);
        EXPECT_EQ(size, 0u);
        char byte;
        std::uint32_t bytes = 0;
        EXPECT_EQ(input->Read(0, &byte, 1, 0, &bytes), S_FALSE);
    });
}

} // namespace
} // namespace brundle
