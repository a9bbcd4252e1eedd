// The disk cache alone: one writer that gives it pieces of 64 KiB as fast as it takes them. The file is made
// in the current folder. Compare with dd into a file that fallocate has reserved:
//   dd if=/dev/zero of=FILE bs=8M count=512 oflag=direct,dsync conv=notrunc
#include "interfaces/cache/data_output_events.h"
#include "interfaces/cache/file_io_system_events.h"
#include "interfaces/host/download_lib.h"
#include "platform/assertion.h"
#include "platform/files/file.h"
#include "plugin_support/com/module.h"
#include "plugin_support/com/module_frame.h"
#include "plugin_support/framework_client/asyn_message_handler.h"
#include "plugin_support/host_access/file_io_system.h"

#include <benchmark/benchmark.h>
#include <chrono>
#include <semaphore>
#include <sys/resource.h>

namespace {

using plugin_support::module_frame;
using steady_clock = std::chrono::steady_clock;

constexpr std::string_view file_name = "bench_cache.tmp";
constexpr std::uint64_t file_size = std::uint64_t{4} << 30;
constexpr std::uint64_t piece_size = 64 << 10;

// Writes one piece in each callback, as a socket would deliver them. The time between two callbacks that
// follow each other at once shows how long the cache holds up the frame thread.
class writer final : public platform::com_object<IFileIoSystemEvents, IDataOutputEvents>,
                     plugin_support::asyn_message_handler {
public:
    writer(IFileIoSystem* cache, std::vector<std::uint64_t> positions)
        : cache_(cache), positions_(std::move(positions)) {}

    // Returns when the whole file is on the disk.
    void write_file() {
        send_message(open_unit, 0, 0);
        done_.acquire();
        send_message(close_unit, 0, 0);
    }

    std::chrono::duration<double, std::milli> longest_stall{};

private:
    enum message : std::uint32_t { open_unit, write_piece, close_unit };

    void on_message(std::uint32_t type, std::intptr_t, std::intptr_t) override {
        if (type == write_piece) return write_next_piece();
        if (type == close_unit) return void(cache_->CloseUnit(unit_));
        unit_ = cache_.start_operation(this, file_size, file_name, {}, true, false);
        OnWritable();
    }
    void on_message_canceled(std::uint32_t, std::intptr_t, std::intptr_t) override {}

    HRESULT OnWritable() override {
        last_turn_ = steady_clock::now();
        return post_message(write_piece, 0, 0);
    }

    void write_next_piece() {
        if (!cache_->CanAcceptData()) return void(cache_->AdviseSpaceWaiter(this));
        cache_->WriteData(unit_, piece_.data(), positions_[next_++], piece_size);
        longest_stall = std::max<decltype(longest_stall)>(longest_stall, steady_clock::now() - last_turn_);
        next_ < positions_.size() ? OnWritable() : cache_->FlushUnit(unit_);
    }

    HRESULT OnFlushed(std::uint32_t, const io_unit_ranges* entry) override {
        for (const auto& written : std::span(entry->ranges.items, entry->ranges.count))
            confirmed_.add_range(written);
        if (confirmed_.contains(plugin_support::range(0, file_size))) done_.release();
        return S_OK;
    }
    HRESULT OnReadCompleted(std::uint32_t, const io_unit_ranges*) override { return S_OK; }
    HRESULT OnReadFailed(std::uint32_t, const io_unit_ranges*, std::uint32_t) override { return S_OK; }
    HRESULT OnUnitError(std::uint32_t, std::uint32_t) override { platform::fail("a write has failed"); }

    const plugin_support::file_io_system cache_;
    const std::string piece_ = std::string(piece_size, 'x');
    const std::vector<std::uint64_t> positions_;
    std::uint32_t unit_ = 0;
    std::binary_semaphore done_{0};
    std::size_t next_ = 0;
    plugin_support::range_queue confirmed_;
    steady_clock::time_point last_turn_;
};

// Returns the pieces' positions when each source writes a stretch of its own, and they take turns. All but
// the first piece are shifted back by `misalignment`.
std::vector<std::uint64_t> piece_positions(std::uint64_t sources, std::uint64_t misalignment) {
    std::vector<std::uint64_t> positions;
    for (std::uint64_t offset = 0; offset < file_size / sources; offset += piece_size)
        for (std::uint64_t source = 0; source < sources; ++source)
            positions.push_back(std::max(source * (file_size / sources) + offset, misalignment) -
                                misalignment);
    if (misalignment != 0) positions.push_back(file_size - misalignment);
    return positions;
}

void write_4_gib(benchmark::State& state) {
    const plugin_support::module_object<IDownloadLib> host("Pindrel.dll", CLSID_DownloadLib);
    host->Init(plugin_support::STRING_EX("Brundle.dll;{86524B8D-699B-413B-997E-64AB39DF4F0E}"));
    com_ptr<IFileIoSystem> cache;
    host->QueryObject(IAsynFrame::iid, module_frame.out_void());
    host->QueryObject(IFileIoSystem::iid, cache.out_void());
    const platform::open_options create{.access = platform::access_write,
                                        .disposition = platform::create_new};
    if (!cache || !platform::resize(platform::open_file(file_name, create).get(), file_size))
        platform::fail("the cache cannot be loaded, or the file cannot be created");

    for (auto _ : state) {
        const auto source =
            platform::make_object<writer>(cache.get(), piece_positions(state.range(0), state.range(1)));
        source->write_file();
        state.counters["longest_stall_ms"] = source->longest_stall.count();
    }
    platform::delete_file(file_name);
    cache = nullptr;
    module_frame = nullptr;
    host->Uninit();

    rusage usage;
    getrusage(RUSAGE_SELF, &usage);
    state.counters["resident_MiB"] = static_cast<double>(usage.ru_maxrss) / 1024;
    state.SetBytesProcessed(file_size);
}
BENCHMARK(write_4_gib)
    ->ArgNames({"sources", "misalignment"})
    ->Args({1, 0})
    ->Args({8, 1000})
    ->Iterations(1)
    ->MeasureProcessCPUTime()
    ->UseRealTime()
    ->Unit(benchmark::kMillisecond);

} // namespace

BENCHMARK_MAIN();
