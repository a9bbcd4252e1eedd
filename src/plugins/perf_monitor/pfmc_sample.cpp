#include "plugins/perf_monitor/pfmc_sample.h"

#include "interfaces/dispatcher/download_dispatcher.h"
#include "interfaces/servers/p2p_statistic.h"
#include "interfaces/servers/stat_object.h"
#include "platform/threads/clock.h"
#include "plugin_support/com/plugin_object.h"

namespace dorrin {
namespace {

using plugin_support::zu_data;

// Returns what a counter has counted since it was at `before`. If its library was loaded again meanwhile, it
// has started again at 0.
std::uint64_t increase(std::uint64_t before, std::uint64_t now) {
    return now >= before ? now - before : now;
}

} // namespace

zu_data pfmc_sample::to_record() const {
    zu_data record;
    const auto set_unless_zero = [&](const char* name, std::uint64_t value) {
        if (value != 0) record.set_value(name, static_cast<std::int64_t>(value));
    };
    set_unless_zero("download_bytes", download_bytes);
    set_unless_zero("upload_bytes", upload_bytes);
    set_unless_zero("cpu_kernel_time", kernel_time);
    set_unless_zero("cpu_user_time", user_time);
    record.set_value("cpu_unit_time", static_cast<std::int64_t>(unit_time));
    record.set_value("memory_size", static_cast<std::int64_t>(memory.resident));
    record.set_value("virtual_size", static_cast<std::int64_t>(memory.private_memory));
    set_unless_zero("read_count", transfers.read_count);
    set_unless_zero("read_bytes", transfers.read_bytes);
    set_unless_zero("write_count", transfers.write_count);
    set_unless_zero("write_bytes", transfers.write_bytes);
    return record;
}

pfmc_sample usage_meter::take_sample() {
    const counters last = now_;
    now_.read();
    return {
        .download_bytes = increase(last.download_bytes, now_.download_bytes),
        .upload_bytes = increase(last.upload_bytes, now_.upload_bytes),
        .kernel_time = now_.processor.kernel - last.processor.kernel,
        .user_time = now_.processor.user - last.processor.user,
        .unit_time = now_.tick - last.tick,
        .memory = platform::used_memory().value_or(platform::memory_use{}),
        .transfers = {.read_count = now_.transfers.read_count - last.transfers.read_count,
                      .read_bytes = now_.transfers.read_bytes - last.transfers.read_bytes,
                      .write_count = now_.transfers.write_count - last.transfers.write_count,
                      .write_bytes = now_.transfers.write_bytes - last.transfers.write_bytes},
    };
}

void usage_meter::counters::read() {
    // The counters of other plug-ins are looked up each time, so that none is used after it was unloaded. The
    // dispatcher is not loaded for this.
    const auto dispatcher = plugin_support::query_registered_service<IDownloadDispatcher>();
    if (const auto downloads = dispatcher.as<IStatObject>()) {
        com_ptr<IZuData> record;
        downloads->GetData(record.out());
        download_bytes =
            static_cast<std::uint64_t>(zu_data(record.get()).get_value("total_download_bytes", 0));
    }
    if (const auto peers = plugin_support::query_service<IP2pStatistic>())
        peers->GetSendBytes(false, &upload_bytes);

    tick = platform::tick64();
    processor = platform::used_processor_time();
    transfers = platform::counted_transfers().value_or(transfers);
}

} // namespace dorrin
