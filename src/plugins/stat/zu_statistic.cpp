#include "plugins/stat/zu_statistic.h"

#include "plugin_support/com/module_frame.h"
#include "plugin_support/com/string_setter.h"
#include "plugin_support/host_access/setting.h"
#include "plugin_support/host_access/stat_data.h"
#include "plugin_support/host_access/zu_data.h"

#include <ctime>

namespace zu_stat {
namespace {

using plugin_support::module_stat_data;
using plugin_support::zu_data;

constexpr const char* section = "zu_stat"; // also the passive report's module and name

struct source_record {
    std::string module;
    zu_data data;
};

// Returns nothing if the source has no record, or fails.
std::optional<source_record> read_record(IStatObject& source) {
    std::string module;
    plugin_support::CStringSetter setter(&module);
    com_ptr<IZuData> data;
    if (failed(source.GetName(&setter)) || failed(source.GetData(data.out())) || !data) return std::nullopt;
    return source_record{std::move(module), zu_data(data.get())};
}

stat_record encode(std::string module, const zu_data& data) {
    return {std::move(module), data.name(), data.encode()};
}

} // namespace

CZuStatistic::CZuStatistic(com_ptr<IBackAgent> agent, std::string peer_id) {
    reports_.emplace(std::move(agent), std::move(peer_id));
    calls_->set_frame(plugin_support::module_frame);
    const std::int32_t delay =
        plugin_support::module_setting.get_int(section, "passive_report_delay", 600'000);
    set_timer(passive_report_check, plugin_support::timer_period(delay), /*repeat=*/false);
}

void CZuStatistic::stop() {
    calls_->set_frame(nullptr);
    kill_timers();
    reports_.reset();
    active_.clear();
    passive_.clear();
}

template <class Action>
HRESULT CZuStatistic::on_frame_thread(Action action) {
    return platform::catch_bad_alloc([&] { return calls_->call(action); });
}

HRESULT CZuStatistic::AddPassiveObject(IStatObject* source) {
    return on_frame_thread([=, this] { return passive_.add(source); });
}

HRESULT CZuStatistic::RemovePassiveObject(IStatObject* source) {
    return on_frame_thread([=, this] { return passive_.remove(source); });
}

HRESULT CZuStatistic::AddStatObject(IStatObject* source) {
    return on_frame_thread([=, this] { return active_.add(source); });
}

HRESULT CZuStatistic::RemoveStatObject(IStatObject* source) {
    return on_frame_thread([=, this] { return active_.remove(source); });
}

HRESULT CZuStatistic::ReportStatObject(guid report_id, IStatObject* source) {
    return on_frame_thread([=, this] { return report_source(report_id, source); });
}

HRESULT CZuStatistic::report_source(const guid& report_id, IStatObject* source) {
    const added_source added = active_.find(source);
    if (!added) return E_UNEXPECTED;
    const com_ptr<IStatObject> object = *added;
    const auto record = read_record(*object);
    if (!record) return E_UNEXPECTED;
    reports_->send_report(encode(record->module, record->data), {report_id, {added}});
    return S_OK;
}

HRESULT CZuStatistic::ReportData(std::uint32_t module_length, const char* module, IZuData* record) {
    on_frame_thread([=, this] {
        reports_->send_report(encode(std::string(module, module_length), zu_data(record)), {});
        return S_OK;
    });
    return S_OK;
}

void CZuStatistic::on_timeout(std::uint32_t timer_id) {
    if (timer_id == passive_report_check) check_passive_report();
}

void CZuStatistic::check_passive_report() {
    const std::int64_t last = module_stat_data.get_int64(section, "last_passive_report", 0);
    const std::int64_t period = module_stat_data.get_int64(section, "passive_report_period", 86'400);
    const std::int64_t now = std::time(nullptr);
    if (now - last >= period) passive_report(now);
}

// Reports the records of all passive sources as one, and passes the reply to those that are in it.
void CZuStatistic::passive_report(std::int64_t now) {
    constexpr guid report_id = "{D69684C8-7381-478C-A595-9FFBD8EA3506}"_guid;
    if (passive_.all().empty()) return;
    module_stat_data.set_int64(section, "last_passive_report", now);
    zu_data all;
    all.set_name(section);
    report_receivers included{report_id};
    for (const added_source& source : std::vector(passive_.all())) { // they may remove themselves
        const com_ptr<IStatObject> object = *source;
        const auto record = object ? read_record(*object) : std::nullopt;
        if (!record || record->module.empty()) continue;
        all.set_data(record->module, record->data);
        included.sources.push_back(source);
    }
    reports_->send_report(encode(section, all), std::move(included));
}

} // namespace zu_stat
