#include "client/statistics/task_statistic.h"

#include "client/engine/download_service.h"
#include "platform/files/whole_file.h"
#include "platform/settings/profile.h"
#include "platform/threads/wait.h"
#include "plugin_support/files/folders.h"
#include "plugin_support/host_access/zu_data.h"
#include "plugin_support/machine/product_key.h"

#include <utility>
#include <vector>

namespace client {
namespace {

// A record's values by their keys, in the order in which they are set.
using record_values = std::vector<std::pair<const char*, std::string>>;

template <class Counters>
struct counter {
    const char* key;
    std::int32_t Counters::* value;
};

constexpr counter<action_counters> actions[] = {
    {"quickmere_trayicon_rbuttondown", &action_counters::tray_right_clicks},
    {"quickmere_trayicon_dlbuttondown", &action_counters::tray_double_clicks},
    {"quickmere_open_local_disk", &action_counters::folder_opened},
    {"quickmere_open_web_disk", &action_counters::web_space_opened},
    {"quickmere_open_operation", &action_counters::operations_opened},
    {"quickmere_open_help", &action_counters::help_opened},
};

constexpr counter<wizard_counters> wizard_steps[] = {
    {"quickmere_wizard_tollamir_desc", &wizard_counters::introduction_shown},
    {"quickmere_wizard_frist_page", &wizard_counters::first_page_shown},
    {"quickmere_wizard_choose_login", &wizard_counters::login_chosen},
    {"quickmere_wizard_choose_reg", &wizard_counters::registration_chosen},
    {"quickmere_wizard_login_success", &wizard_counters::logged_in},
    {"quickmere_wizard_package_experience", &wizard_counters::introduction_passed},
    {"quickmere_wizard_reg_page", &wizard_counters::registration_page_shown},
    {"quickmere_wizard_login_page", &wizard_counters::login_page_shown},
};

constexpr const char* folder_changed = "quickmere_dir_change";
constexpr const char* new_folder = "quickmere_dir_new";
constexpr const char* auto_start = "quickmere_auto_startup";
constexpr const char* taskbar_tips = "quickmere_taskbar_sync";

record_values action_values(const action_counters& count) {
    record_values values;
    for (const auto& [key, value] : actions) values.emplace_back(key, std::to_string(count.*value));
    if (count.chosen_folder) {
        values.emplace_back(folder_changed, "1");
        values.emplace_back(new_folder, *count.chosen_folder);
    }
    if (!count.auto_start_kept) values.emplace_back(auto_start, "0");
    if (!count.taskbar_tips_kept) values.emplace_back(taskbar_tips, "0");
    return values;
}

// The action values that a session leaves to the next one.
constexpr std::string_view saved_section = "statistics";

std::string saved_file() {
    return plugin_support::get_app_data_dir(/*create=*/true, /*common=*/false) + "setting.st";
}

void save(const record_values& values) {
    std::string text = "[" + std::string(saved_section) + "]\r\n";
    for (const auto& [key, value] : values) text += platform::profile_line(key, value);
    platform::write_whole_file(saved_file(), text);
}

record_values saved_values() {
    const auto read = [file = saved_file()](const char* key) {
        return platform::read_profile(file, saved_section, key).value_or("");
    };
    record_values values;
    for (const auto& [key, value] : actions) values.emplace_back(key, read(key));
    for (const char* const key : {folder_changed, auto_start, taskbar_tips}) {
        const std::string value = read(key);
        if (value.empty()) continue;
        values.emplace_back(key, value);
        if (key == folder_changed) values.emplace_back(new_folder, read(new_folder));
    }
    return values;
}

// Passes a record to the engine. With `flush`, the engine reports its own records too. Returns false if there
// is no engine.
bool report(const DownloadService& service, const char* name, const record_values& values,
            bool flush = false) {
    IHalvesta2* const engine = service.GetSyncEngine();
    if (!engine) return false;
    plugin_support::zu_data record;
    record.set_name(name);
    for (const auto& [key, value] : values) record.set_string(key, value);
    const statistics_holder holder{.record = record.get()};
    engine->ReportStatistics(&holder, flush);
    return true;
}

record_values session_values(const char* event) {
    return {{event, ""}, {"quickmere_channel", plugin_support::read_product_reg_value("Channel")}};
}

} // namespace

void quickmere_task_statistic::ReportActions() {
    if (report(service_, "quickmere_action", action_values(count))) Reset();
}

void quickmere_task_statistic::ReportWizard() const {
    record_values values;
    for (const auto& [key, value] : wizard_steps)
        if (count.wizard.*value != 0) values.emplace_back(key, std::to_string(count.wizard.*value));
    report(service_, "quickmere_wizard", values);
}

void quickmere_task_statistic::ReportOpenType() {
    record_values values;
    if (!count.start_kind.empty()) values.emplace_back("quickmere_open_source", count.start_kind);
    if (report(service_, "quickmere_open_type", values)) Reset();
}

void quickmere_task_statistic::ReportPreviousSession() const {
    report(service_, "quickmere_start", session_values("quickmere_open_start"));
    report(service_, "quickmere_action", saved_values());
}

void quickmere_task_statistic::SaveCounters() const {
    constexpr std::uint32_t time_to_send = 1000;
    if (report(service_, "quickmere_quit", session_values("quickmere_open_quit"), /*flush=*/true))
        platform::sleep(time_to_send);
    save(action_values(count));
}

} // namespace client
