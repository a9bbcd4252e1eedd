#include "plugins/perf_monitor/pfmc_control.h"

#include "platform/process/module.h"
#include "plugin_support/com/plugin_object.h"
#include "plugin_support/com/string_setter.h"
#include "plugin_support/host_access/setting.h"

#include <algorithm>
#include <string>

namespace dorrin {
namespace {

using plugin_support::module_setting;
using plugin_support::query_service;
using plugin_support::zu_data;

constexpr guid pfmc_report = "{70DB9E39-08C1-4B90-910D-D1EB3A2FE5C1}"_guid;
constexpr std::uint64_t seconds_per_day = 86'400;
constexpr std::uint64_t max_ticks = 86'400; // of a window; bounds the memory that a reply can claim

enum pfmc_timer : std::uint32_t { next_report = 301, next_sample = 302 };

std::uint32_t read_setting(const char* key, std::int32_t fallback) {
    return static_cast<std::uint32_t>(module_setting.get_int("properties_stat", key, fallback));
}

std::uint64_t read_number(const zu_data& reply, const char* name, std::int64_t fallback) {
    return static_cast<std::uint64_t>(reply.get_value(name, fallback));
}

// Lists are records of their "count" and of their items under "0", "1" and so on.
zu_data list_samples(const std::vector<pfmc_sample>& samples) {
    zu_data list;
    list.set_value("count", static_cast<std::int64_t>(samples.size()));
    for (std::size_t i = 0; i < samples.size(); ++i) list.set_data(std::to_string(i), samples[i].to_record());
    return list;
}

zu_data list_modules() {
    const std::vector<std::string> paths = platform::loaded_modules();
    zu_data list;
    list.set_value("count", static_cast<std::int64_t>(paths.size()));
    for (std::size_t i = 0; i < paths.size(); ++i) list.set_string(std::to_string(i), paths[i]);
    return list;
}

} // namespace

CPfmcControlImp::CPfmcControlImp()
    : retry_limit_(read_setting("stat_retry_times", 3)),
      retry_interval_(read_setting("stat_retry_interval", 180)) {}

void CPfmcControlImp::start() {
    statistics_ = query_service<IZuStatistics>();
    if (!statistics_) return;
    statistics_->AddStatObject(this);
    report();
}

void CPfmcControlImp::stop() {
    kill_timers();
    stop_io_list();
    if (const auto statistics = std::exchange(statistics_, nullptr)) statistics->RemoveStatObject(this);
    record_.clear();
    samples_.clear();
}

void CPfmcControlImp::release_service(const guid& id) {
    if (id == IZuStatistics::iid) stop();
    if (id == io_list_service::iid) stop_io_list();
}

HRESULT CPfmcControlImp::GetName(IStringSetter* name) {
    return name ? plugin_support::return_string("zupfmc", name) : E_POINTER;
}

HRESULT CPfmcControlImp::GetData(IZuData** record) {
    if (!record) return E_POINTER;
    *record = com_ptr<IZuData>(record_.get()).detach();
    return *record ? S_OK : E_FAIL;
}

HRESULT CPfmcControlImp::OnReportResult(guid report_id, std::int32_t result, IZuData* reply) {
    if (report_id != pfmc_report) return S_OK;
    return platform::catch_bad_alloc([&] { result == 0 ? follow(zu_data(reply)) : retry_report(); });
}

void CPfmcControlImp::on_timeout(std::uint32_t timer_id) {
    if (timer_id == next_report) report();
    if (timer_id == next_sample) tick();
}

void CPfmcControlImp::start_timer(std::uint32_t timer_id, std::uint64_t seconds) {
    kill_timer(timer_id);
    if (seconds < seconds_per_day) set_timer(timer_id, static_cast<std::uint32_t>(seconds * 1000), false);
}

void CPfmcControlImp::report() {
    record_.set_name("pfmc_stat");
    if (statistics_) statistics_->ReportStatObject(pfmc_report, this);
}

void CPfmcControlImp::retry_report() {
    if (++failures_ < retry_limit_)
        start_timer(next_report, retry_interval_);
    else
        record_.clear();
}

void CPfmcControlImp::follow(const zu_data& reply) {
    failures_ = 0;
    record_.clear();
    const std::uint64_t delay = read_number(reply, "stat_strategy", -1);
    if (delay >= seconds_per_day) return;
    period_ = std::max<std::uint64_t>(read_number(reply, "stat_unit", 0), 1);
    ticks_left_ = std::min(read_number(reply, "stat_time", 0) / period_, max_ticks);
    if (delay == 0)
        start_window();
    else
        start_timer(next_report, delay);
}

void CPfmcControlImp::start_window() {
    samples_.clear();
    usage_.start();
    stop_io_list();
    io_list_ = query_service<io_list_service>();
    if (io_list_) io_list_->StartList();
    start_timer(next_sample, period_);
}

// A window of n ticks yields n - 1 samples.
void CPfmcControlImp::tick() {
    if (ticks_left_ <= 1) return end_window();
    --ticks_left_;
    samples_.push_back(usage_.take_sample());
    start_timer(next_sample, period_);
}

void CPfmcControlImp::end_window() {
    record_.set_data("cpu_list", list_samples(samples_));
    record_.set_data("dll_list", list_modules());
    if (const com_ptr<io_list_service> io_list = io_list_) {
        stop_io_list();
        com_ptr<IZuData> list;
        io_list->GetList(list.out());
        record_.set_data("io_list", zu_data(list.get()));
    }
    samples_.clear();
    report();
}

void CPfmcControlImp::stop_io_list() {
    if (const auto io_list = std::exchange(io_list_, nullptr)) io_list->StopList();
}

} // namespace dorrin
