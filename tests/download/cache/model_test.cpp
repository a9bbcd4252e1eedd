// Random calls, also from inside callbacks, against a model of each file's bytes. The disk ends its transfers
// late, out of order, short or with errors.
#include "download/cache/fake_disk.h"

namespace brundle {
namespace {

// At 24 pages a single file is larger than the 16 pages of buffer that the client sets, so one
// unit alone can fill the cache.
constexpr std::uint64_t max_size = 24 * page;
constexpr int steps_per_run = 1500;

// What one unit should contain, and what it still owes its sink.
struct unit_model {
    std::string path;
    std::uint64_t size = 0;
    bool attached = false;
    // Bytes outside `valid` have no meaning here and are not compared.
    std::string content = std::string(max_size, 0);
    // Must equal what the cache itself reports for the unit, not just lie within it.
    range_queue valid;
    range_queue confirmed; // must be in the file from now on
    range_queue doubtful;  // a write of it has failed, so reads may return anything
    // One byte is enough to stand for a read, since a notice that covers this byte settles it.
    range_queue awaited;   // first bytes of reads that were promised a notice
    bool write_failed = false;
    bool error_reported = false;

    // Size 0 means that the end is not known. The random positions stay below max_size, so that
    // serves as the end then.
    range extent() const { return {0, size != 0 ? size : max_size}; }
    // All four sets lose the ranges together, so a discarded byte is no longer checked in the
    // file, and a read of it is owed no notice.
    void drop(const range_queue& ranges) {
        for (range_queue* set : {&valid, &confirmed, &doubtful, &awaited}) set->subtract(ranges);
    }
};

// It is both the sink of its units and the waiter for room. Callbacks may take further steps, so
// steps can nest inside the cache's own calls. The methods therefore bring the model up to date
// before they call the cache, where a notice from inside the call could depend on it.
class random_client : public platform::com_object<IFileIoSystemEvents, IDataOutputEvents> {
public:
    random_client(fake_disk_fixture& test, std::uint32_t seed, int failure_percent)
        : test_(test), random_(seed), failure_percent_(failure_percent) {
        test_.cache->SetFlushThreshold(4 * page);
        test_.cache->SetBufferSize(16 * page);
        test_.disk.has_begun = [this] { return chance(50); };
    }

    void step() {
        // Besides keeping several units in play, this guarantees that the choice below is made
        // from a map that is not empty.
        if (units_.size() < 3) return open();
        const unit_id id = std::next(units_.begin(), static_cast<long>(below(units_.size())))->first;
        // The bounds add up: 0 to 29 ends a transfer, 30 to 57 writes, 58 to 75 reads, and so on
        // down to 99, which closes the unit.
        const std::uint64_t choice = below(100);
        if (choice < 30) return end_transfer();
        if (choice < 58) return write(id);
        if (choice < 76) return read(id);
        if (choice < 86) return discard(id);
        if (choice < 93) return void(test_.cache->FlushUnit(id));
        if (choice < 97) return units_[id].attached && chance(60) ? detach(id) : attach(id);
        if (choice < 99) return resize(id);
        // The model is erased after the call, so a notice sent from inside it would still find the
        // unit. A later one would make `units_.at` throw.
        test_.cache->CloseUnit(id);
        units_.erase(id);
    }

    void check_units() {
        for (const auto& [id, model] : units_) {
            // Confirmed bytes are compared again each time, so a later write that damages them in
            // the file is noticed too.
            EXPECT_EQ(test_.valid_ranges(id), model.valid);
            expect_in_file(model, model.confirmed);
        }
    }

    // Stops calling from callbacks, and has everything written and every waiting read sent.
    void wind_down() {
        // Set first, so that callbacks during the calls below no longer start new steps.
        winding_down_ = true;
        for (auto& [id, model] : units_) {
            if (!model.attached) attach(id);
            test_.cache->FlushUnit(id);
        }
        // This urgent read gets the waiting reads sent, which the long wait times would otherwise
        // hold back. Its file doesn't exist, and its notices go to the fixture's sink, because
        // this client has no model for the unit.
        test_.read(test_.open(0, "missing", page_bytes(0)), {0, 1});
    }

    void expect_nothing_owed() {
        check_units();
        EXPECT_FALSE(waiting_for_room_);
        for (const auto& [id, model] : units_) {
            EXPECT_EQ(model.awaited, range_queue());
            // A unit whose write has failed and that has reported an error may have been given up,
            // so it may keep valid bytes that never reached the file. The error alone is no
            // excuse, since it can come from a read.
            if (model.write_failed && model.error_reported) continue;
            EXPECT_EQ(model.confirmed, model.valid);
        }
    }

private:
    std::uint64_t below(std::uint64_t limit) { return random_() % limit; }
    bool chance(int percent) { return below(100) < static_cast<std::uint64_t>(percent); }

    // Often on a page boundary or beside one.
    std::uint64_t any_position() {
        const std::uint64_t position = below(max_size);
        // Position 5000, for instance, becomes 4096 or 4097 in half of the cases.
        return chance(50) ? position : position / page * page + below(2);
    }
    range any_range() {
        const std::uint64_t begin = any_position();
        // The range is never empty: `begin` lies below max_size and the end at least one byte
        // after it. Three in ten ranges are at most 300 bytes long, the others up to six pages.
        const std::uint64_t end = std::min(begin + 1 + below(chance(30) ? 300 : 6 * page), max_size);
        return range::between(begin, chance(60) ? end : whole_pages(range(0, end)).end());
    }
    range_queue any_ranges() { return range_queue({any_range(), any_range()}); }
    std::uint64_t any_size() { return chance(30) ? 0 : any_position(); }

    void open() {
        // Files are never removed from the disk, so their number gives a name that no earlier unit
        // had. The failed writes are matched to units by this name.
        unit_model model{"file " + std::to_string(test_.disk.files.size()), any_size()};
        // The lookup creates an empty file, without which the disk would refuse to open it.
        test_.disk.files[model.path];
        unit_id id = 0;
        test_.cache->OpenEmptyUnit(this, model.size, &id);
        // The model must be in the map before `attach` looks it up. The check fails if the cache
        // gives out the id of a unit that is still open.
        EXPECT_TRUE(units_.emplace(id, std::move(model)).second);
        if (chance(70)) attach(id);
    }

    void detach(unit_id id) {
        test_.cache->DetachUnitFile(id);
        // Detaching takes nothing from `valid` or `confirmed`, so the cache must go on reporting
        // the same ranges.
        units_[id].attached = false;
    }

    // The file may have got new bytes while it was detached, also in place of valid ones.
    void attach(unit_id id) {
        unit_model& model = units_[id];
        // `held` is what the cache is told about the file. In half of the cases the confirmed
        // bytes are left out, and the cache must still keep them valid.
        range_queue held = chance(50) ? model.confirmed : range_queue();
        // A file is changed only while it is detached, as the cache may be using it otherwise. The
        // new bytes replace those of the model even where it had valid ones, so the cache must
        // prefer the file to its own memory for all ranges it is told about.
        if (!model.attached && chance(50)) {
            const range_queue changed = parts_in(any_ranges(), model.extent());
            std::string& file = test_.disk.files[model.path];
            for (const range& piece : changed.ranges()) {
                const std::string bytes = random_bytes(piece.length(), random_());
                file.resize(std::max(file.size(), piece.end()));
                file.replace(piece.pos(), piece.length(), bytes);
                model.content.replace(piece.pos(), piece.length(), bytes);
            }
            held.unite(changed);
        }
        model.valid.unite(held);
        model.confirmed.unite(held);
        // What the file is now known to hold can be compared again, even after a failed write.
        model.doubtful.subtract(held);
        model.attached = true;
        test_.cache->SetUnitFile(id, plugin_support::STRING_EX(model.path), range_queue_to_array(held),
                                 chance(50), false);
    }

    void resize(unit_id id) {
        unit_model& model = units_[id];
        model.size = any_size();
        // `extent` uses the new size, so the size has to be set first. With 5000, all bytes from
        // 5000 on are dropped; with 0, those from max_size on.
        model.drop(range(model.extent().end(), range::open));
        EXPECT_EQ(test_.cache->SetUnitSize(id, model.size), S_OK);
    }

    void write(unit_id id) {
        if (!test_.cache->CanAcceptData()) {
            // From here on exactly one call of OnWritable is expected, however often the client
            // registers before it comes.
            waiting_for_room_ = true;
            test_.cache->AdviseSpaceWaiter(this);
            return;
        }
        unit_model& model = units_[id];
        const range bytes = any_range();
        const std::string data = random_bytes(bytes.length(), random_());
        range_queue gaps;
        // The first write of a byte wins. If 0 to 100 is valid and 50 to 200 is written, the model
        // takes only 100 to 200, from offset 50 of the data. The cache gets the whole piece and
        // must come to the same result.
        model.valid.gaps_in(range::intersection(bytes, model.extent()), gaps);
        for (const range& gap : gaps.ranges())
            model.content.replace(gap.pos(), gap.length(), data, gap.pos() - bytes.pos(), gap.length());
        model.valid.add_ranges(gaps.ranges());
        test_.cache->WriteData(id, data.data(), bytes.pos(), bytes.length());
    }

    void discard(unit_id id) {
        const range_queue ranges = any_ranges();
        units_[id].drop(ranges);
        test_.discard(id, ranges);
    }

    void read(unit_id id) {
        unit_model& model = units_[id];
        range bytes = any_range();
        // Most reads are narrowed to valid bytes, as random ranges would often be refused. The
        // rest test the refusal.
        if (chance(90)) model.valid.first_overlap(bytes, bytes);
        if (chance(10)) return void(test_.cache->PreRead(id, bytes.pos(), bytes.length()));
        std::string buffer(bytes.length(), 0);
        std::uint64_t copied = 0;
        if (chance(40))
            test_.cache->ReadDataNow(id, buffer.data(), bytes.pos(), bytes.length(), &copied);
        else
            test_.cache->ReadData(id, buffer.data(), bytes.pos(), bytes.length(), 0, &copied);

        // A read is refused exactly when some byte of its range is not valid. A valid range of
        // which nothing was copied is owed a notice. A partial copy is allowed, so only the copied
        // bytes are compared, and none where a failed write has left doubt.
        ASSERT_EQ(copied != IFileIoSystem::not_valid, model.valid.contains(bytes));
        if (copied == 0) model.awaited.add_range({bytes.pos(), 1});
        if (copied == IFileIoSystem::not_valid || model.doubtful.intersects(bytes)) return;
        EXPECT_EQ(buffer.compare(0, copied, model.content, bytes.pos(), copied), 0);
    }

    void end_transfer() {
        fake_disk& disk = test_.disk;
        if (disk.transfers.empty()) return;
        const auto running =
            std::next(disk.transfers.begin(), static_cast<long>(below(disk.transfers.size())));
        const std::uint64_t length = running->bytes.length();
        // A short success moves at least one page, because less would count as a failed write. The
        // limit may exceed the length; the disk then moves all bytes.
        if (!chance(failure_percent_))
            return disk.end(running, 0, chance(80) ? length : page + below(length));
        // This has to come before the transfer is ended, which erases it from the list. Some
        // failures carry no error and are only short, perhaps by very little; their bytes are
        // treated as doubtful all the same.
        if (running->type == io_type::write) note_failed_write(*running);
        disk.end(running, chance(80) ? std::uint32_t{platform::io_device_error} : 0, below(length));
    }

    void note_failed_write(const fake_disk::transfer& write) {
        for (auto& [id, model] : units_) {
            if (model.path != write.path) continue;
            model.write_failed = true;
            model.doubtful.unite(parts_in(model.valid, write.bytes));
            // Bytes that were confirmed earlier are in the file, so a failed write is no excuse
            // for losing them.
            model.doubtful.subtract(model.confirmed);
        }
    }

    void expect_in_file(const unit_model& model, const range_queue& ranges) {
        const std::string& file = test_.disk.files[model.path];
        for (const range& piece : ranges.ranges()) {
            // The length is checked first, because `compare` throws when the position lies beyond
            // the end of the file.
            ASSERT_LE(piece.end(), file.size());
            ASSERT_EQ(file.compare(piece.pos(), piece.length(), model.content, piece.pos(), piece.length()),
                      0);
        }
    }

    HRESULT OnFlushed(std::uint32_t count, const io_unit_ranges* entries) override {
        for (const io_unit_ranges& entry : std::span(entries, count)) {
            unit_model& model = units_.at(entry.unit);
            range_queue written;
            array_to_range_queue(entry.ranges, written);
            // A report must not name bytes that were discarded or cut off while they were being
            // written, and the bytes it names must be in the file by now.
            EXPECT_TRUE(model.valid.contains(written));
            expect_in_file(model, written);
            model.confirmed.unite(written);
        }
        // Only after all entries are dealt with, since a step may close units that later entries
        // name.
        return call_back();
    }
    HRESULT OnReadCompleted(std::uint32_t count, const io_unit_ranges* entries) override {
        for (const io_unit_ranges& entry : std::span(entries, count))
            for (const range& piece : std::span(entry.ranges.items, entry.ranges.count))
                units_.at(entry.unit).awaited.remove_range(piece);
        return call_back();
    }
    HRESULT OnReadFailed(std::uint32_t count, const io_unit_ranges* entries, std::uint32_t error) override {
        EXPECT_TRUE(failure_percent_ != 0 || error == transfer_error); // that of a detached unit
        // A failed read settles the promise of a notice just as a completed one does.
        return OnReadCompleted(count, entries);
    }
    HRESULT OnUnitError(std::uint32_t unit, std::uint32_t error) override {
        EXPECT_TRUE(failure_percent_ != 0 || error == transfer_error);
        units_.at(unit).error_reported = true;
        return call_back();
    }
    HRESULT OnWritable() override {
        // The flag is cleared before any further step, so a write from inside this callback can
        // register again. A call that nobody waits for fails the test.
        EXPECT_TRUE(std::exchange(waiting_for_room_, false));
        return call_back();
    }

    HRESULT call_back() {
        while (!winding_down_ && chance(50)) step();
        return S_OK;
    }

    fake_disk_fixture& test_;
    std::mt19937 random_;
    const int failure_percent_;
    std::map<unit_id, unit_model> units_;
    bool waiting_for_room_ = false;
    bool winding_down_ = false;
};

void run_randomly(std::uint32_t seed, int failure_percent) {
    SCOPED_TRACE("seed " + std::to_string(seed));
    // Declared before the fixture and so destroyed after it: until the fixture is gone, the cache
    // may call this sink and the disk may ask its `has_begun`, which refers to the client.
    com_ptr<random_client> client; // outlives the cache
    // Without timers a seed always takes the same course.
    fake_disk_fixture test({{"zu_file_io_system/extend_pages", "3"},
                            {"zu_file_io_system/wait_time_read", "9000000"},
                            {"zu_file_io_system/wait_time_pre_read", "9000000"},
                            {"zu_file_io_system/up_limit_wait_time_read", "9000000"},
                            {"zu_file_io_system/wait_time_abandon", "9000000"}});
    test.run([&] { client = platform::make_object<random_client>(test, seed, failure_percent); });
    // Three steps share one run, so completions are delivered between groups and not between
    // single steps. The 1500 steps make 500 groups, each followed by a check, and the first
    // failure ends the loop.
    for (int step = 0; step < steps_per_run && !testing::Test::HasFailure(); step += 3) {
        test.run([&] {
            for (int i = 0; i < 3; ++i) client->step();
            client->check_units();
        });
    }
    // What has failed before the first round is tried again in the second.
    for (int round = 0; round < 2; ++round) {
        test.run([&] { client->wind_down(); });
        test.drain();
    }
    test.run([&] { client->expect_nothing_owed(); });
}

// More seeds: --gtest_repeat=N --gtest_shuffle
TEST(model, holds_whatever_the_disk_does) {
    // Multiplying by 10 keeps the nine seeds of one repetition apart from those of the next.
    const auto first = GTEST_FLAG_GET(shuffle) ? testing::UnitTest::GetInstance()->random_seed() * 10 : 0;
    // The failure rate is 0, 30 or 60 percent in turn: seed 4, for example, gives 30. At 0 the
    // callbacks accept no error but transfer_error.
    for (int seed = first; seed < first + 9 && !HasFailure(); ++seed) run_randomly(seed, seed % 3 * 30);
}

} // namespace
} // namespace brundle
