/*
 * Decides from the settings and the task's type whether a task is recorded, and delivers the
 * record at the end. The constructor creates `record_` only if a report or a file is wanted, and
 * without it the later calls do nothing. Resources are added while they still have their pipes,
 * and `send` comes last. It builds the record once for both destinations.
 */
#include "download/dispatcher/statistics/task_statistics.h"

#include "download/dispatcher/wrappers/resource_wrapper.h"
#include "interfaces/servers/zu_statistics.h"
#include "platform/debug_text.h"
#include "platform/files/whole_file.h"
#include "platform/threads/clock.h"
#include "plugin_support/base/assertion.h"
#include "plugin_support/com/plugin_object.h"
#include "plugin_support/com/string_setter.h"
#include "plugin_support/host_access/setting.h"
#include "plugin_support/url/url_for_log.h"

namespace wendle {
namespace {

using plugin_support::module_setting;

bool is_ordinary(ITaskInfoForDispatcher& task) {
    // The preset makes a task that leaves the type unset count as ordinary.
    std::int32_t type = ORDINARY_TASK;
    task.GetTaskType(&type);
    return type == ORDINARY_TASK;
}

std::string url_of(ITaskInfoForDispatcher& task) {
    std::string url;
    plugin_support::CStringSetter setter(&url);
    task.GetUrl(&setter);
    return plugin_support::url_for_log(url);
}

// Returns the path of a file that is named after the present moment.
std::string make_file_path() {
    // With no path set, the name stays relative, so the file goes to the current directory.
    // Numbers are not padded: March gives "3月", not "03月", so the names do not sort by time.
    std::string path = module_setting.get_string("dispatch", "output_dispatch_stat_path", "");
    if (!path.empty() && !path.ends_with('\\')) path += '\\';
    const platform::calendar_time now = platform::to_local(platform::current_file_time());
    const std::pair<std::uint16_t, const char*> parts[] = {
        {now.year, "年"},   {now.month, "月"},  {now.day, "日"},           {now.hour, "时"},
        {now.minute, "分"}, {now.second, "秒"}, {now.milliseconds, ".txt"}};
    for (const auto& [number, unit] : parts) path += std::to_string(number) + unit;
    return path;
}

} // namespace

task_statistics::task_statistics(ITaskInfoForDispatcher& task)
    : is_reported_(module_setting.get_bool("env", "statistic_down_dispatcher_switch", false)),
      start_(platform::tick()) {
    const bool has_file = module_setting.get_bool("dispatch", "output_dispatch_stat", false);
    if (!(is_reported_ || has_file) || !is_ordinary(task)) return;
    // The path is fixed here, so the name tells when the recording began, not when the file was
    // written.
    if (has_file) file_ = make_file_path();
    url_ = url_of(task);
    record_.emplace();
}

void task_statistics::add_resource(resource_wrapper& resource) {
    debug_assert(!resource.removed());
    // The result is dropped: if memory runs out, the task goes on and its record may lack this
    // resource.
    if (record_) platform::catch_bad_alloc([&] { record_->add_resource(resource); });
}

void task_statistics::send(std::uint8_t link_rank) const {
    constexpr std::string_view module = "down_dispatcher";
    if (!record_) return;
    const plugin_support::zu_data record = record_->close(link_rank, url_, start_);
    if (!record.get()) return; // the host has ended
    // A cancelled report stops only this part; the file is still written if one is wanted.
    if (is_reported_)
        if (const auto service = plugin_support::query_service<IZuStatistics>())
            service->ReportData(module.size(), module.data(), record.get());
    if (!file_.empty() && !platform::write_whole_file(file_, record.encode()))
        platform::write_debug_text("dispatcher: cannot write the statistics to " + file_);
}

} // namespace wendle
