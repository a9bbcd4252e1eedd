// The disk cache on a running frame, with a sink that records its notices.
#pragma once

#include "download/cache/file_io_system_imp.h"
#include "framework/loaded_frame.h"
#include "plugin_support/com/module_frame.h"
#include "plugin_support/host_access/file_io_system.h"
#include "plugin_support/host_access/setting.h"

#include <random>
#include <thread>

namespace plugin_support {
// GoogleTest finds this overload by argument-dependent lookup, so it has to stay in the namespace
// of range_queue. It makes a failed comparison of two sets show their ranges as text.
inline void PrintTo(const range_queue& ranges, std::ostream* out) {
    *out << ranges.to_short_string();
}
} // namespace plugin_support

namespace brundle {

inline constexpr std::uint64_t page = 4096;

// Returns the set of the ranges, each given by its begin and its end.
inline range_queue spans(std::initializer_list<std::pair<std::uint64_t, std::uint64_t>> bounds) {
    range_queue set;
    for (const auto& [begin, end] : bounds) set.add_range(range::between(begin, end));
    return set;
}

// Returns random bytes, none of which is 0.
inline std::string random_bytes(std::size_t size, std::uint32_t seed = 1) {
    // Equal seeds give equal bytes on each run. The remainder by 255 plus 1 lies between 1 and
    // 255, so a test can tell these bytes from the zeros that a flush writes into gaps.
    std::minstd_rand random(seed);
    std::string bytes(size, 0);
    for (char& byte : bytes) byte = static_cast<char>(1 + random() % 255);
    return bytes;
}

// Its sets are unions over the reports of all units that share the sink: page 0 of one unit and
// page 0 of another leave a single page in `flushed`. Tests that must tell units apart use
// different pages or a second sink.
struct recording_sink : platform::com_object<IFileIoSystemEvents> {
    HRESULT OnFlushed(std::uint32_t count, const io_unit_ranges* entries) override {
        // The hook runs before the recording, so the entries are still read after a hook has
        // closed the very units they name. A report without entries is counted too, though it adds
        // no range.
        ++flush_reports;
        before_flushed();
        return record(flushed, count, entries);
    }
    HRESULT OnReadCompleted(std::uint32_t count, const io_unit_ranges* entries) override {
        return record(readable, count, entries);
    }
    HRESULT OnReadFailed(std::uint32_t count, const io_unit_ranges* entries, std::uint32_t error) override {
        read_error = error;
        return record(unreadable, count, entries);
    }
    HRESULT OnUnitError(std::uint32_t, std::uint32_t error) override {
        return unit_errors.push_back(error), S_OK;
    }

    static HRESULT record(range_queue& set, std::uint32_t count, const io_unit_ranges* entries) {
        for (const io_unit_ranges& entry : std::span(entries, count))
            for (const range& piece : std::span(entry.ranges.items, entry.ranges.count)) set.add_range(piece);
        return S_OK;
    }

    std::function<void()> before_flushed = [] {};
    int flush_reports = 0;
    range_queue flushed, readable, unreadable;
    std::uint32_t read_error = 0;
    std::vector<std::uint32_t> unit_errors;
};

struct space_waiter : platform::com_object<IDataOutputEvents> {
    HRESULT OnWritable() override { return ++calls, on_writable(), S_OK; }

    std::function<void()> on_writable = [] {};
    int calls = 0;
};

// Everything but the constructor, the destructor, run and wait_until is for the frame thread.
class cache_fixture {
public:
    explicit cache_fixture(file_factory files = create_frame_file, const setting_values& settings = {}) {
        // The settings exist only while the cache is constructed, so a value passed here takes
        // effect only if it is read by then.
        run([&] {
            plugin_support::module_frame = frame_.frame;
            plugin_support::create_setting(make_settings(settings).get());
            cache = platform::make_object<CFileIoSystemImp>(std::move(files));
            plugin_support::destroy_setting();
        });
    }
    ~cache_fixture() {
        run([&] {
            // The shutdown itself has to release the pages, because `cache` still holds the object
            // when they are counted below. A derived fixture may have shut the cache down before,
            // so this can be the second call.
            cache->shut_down();
            plugin_support::module_frame = nullptr;
        });
        EXPECT_EQ(page_memory::live_pages(), 0u);
    }

    // Completions that an earlier action has posted are delivered first.
    void run(const std::function<void()>& action) { frame_.run(action); }
    void wait_until(const std::function<bool()>& condition) {
        // Each look at the condition is a run of its own, which lets posted completions arrive in
        // between. There is no time limit: a condition that never becomes true hangs the test.
        for (bool met = false; run([&] { met = condition(); }), !met;)
            std::this_thread::sleep_for(std::chrono::milliseconds(1));
    }

    unit_id open(std::uint64_t size, std::string_view path, const range_queue& valid = {}) const {
        return plugin_support::file_io_system(cache.get())
            .start_operation(sink.get(), size, path, valid, /*keep_open=*/true, /*read_only=*/false);
    }
    unit_id open_empty(std::uint64_t size) const {
        return plugin_support::file_io_system(cache.get()).start_operation_from(sink.get(), size);
    }
    void attach(unit_id unit, std::string_view path, const range_queue& valid = {}) const {
        cache->SetUnitFile(unit, plugin_support::STRING_EX(path), range_queue_to_array(valid), true, false);
    }
    // Writes the part of a file's content between two positions.
    void write(unit_id unit, std::string_view content, std::uint64_t begin, std::uint64_t end) const {
        // `content` is indexed by file position, not from `begin`, so it must reach at least to
        // `end`.
        cache->WriteData(unit, content.data() + begin, begin, end - begin);
    }
    void discard(unit_id unit, const range_queue& ranges) const {
        cache->DiscardRanges(unit, range_queue_to_array(ranges));
    }
    // Returns the bytes that are cached, or nothing if the range is not valid.
    std::optional<std::string> read(unit_id unit, range bytes,
                                    std::int32_t speed = IFileIoSystem::urgent) const {
        std::string buffer(bytes.length(), 0);
        std::uint64_t copied = 0;
        cache->ReadData(unit, buffer.data(), bytes.pos(), bytes.length(), speed, &copied);
        // An empty string is a different answer from none: the range is valid, but its bytes are
        // not in memory yet and a notice will follow.
        if (copied == IFileIoSystem::not_valid) return std::nullopt;
        return buffer.substr(0, copied);
    }
    range_queue valid_ranges(unit_id unit) const {
        range_queue valid;
        plugin_support::CRangesSetter setter(&valid);
        cache->GetUnitRanges(unit, &setter);
        return valid;
    }

    const com_ptr<recording_sink> sink = platform::make_object<recording_sink>();
    const com_ptr<space_waiter> waiter = platform::make_object<space_waiter>();
    com_ptr<CFileIoSystemImp> cache;

private:
    // Declared last and so destroyed first, while `cache` is still held. That is why the
    // destructor shuts the cache down in a run, when there is still a frame thread to do it on.
    framework::loaded_frame frame_;
};

} // namespace brundle
