// Counts what the user does, and reports it to the statistics service through the engine.
#pragma once

#include <cstdint>
#include <optional>
#include <string>

namespace client {

class DownloadService;

// The steps of the wizards for signing up and logging in.
struct wizard_counters {
    std::int32_t introduction_shown = 0, introduction_passed = 0;
    std::int32_t first_page_shown = 0, login_chosen = 0, registration_chosen = 0;
    std::int32_t registration_page_shown = 0, login_page_shown = 0, logged_in = 0;
};

// What has happened since the last report.
struct action_counters {
    std::int32_t tray_right_clicks = 0, tray_double_clicks = 0;
    std::int32_t folder_opened = 0, web_space_opened = 0, operations_opened = 0, help_opened = 0;
    wizard_counters wizard;
    std::optional<std::string> chosen_folder; // the sync folder, if the user has chosen one
    bool auto_start_kept = true, taskbar_tips_kept = true;
    std::string start_kind;
};

// Who sees an action counts it: `++statistics.count.help_opened`. Without an engine nothing is reported, and
// the counters stay. Used by the GUI thread only.
class quickmere_task_statistic {
public:
    explicit quickmere_task_statistic(const DownloadService& service) : service_(service) {}

    action_counters count;

    void Reset() { count = {}; }
    // These two reset the counters.
    void ReportActions();
    void ReportOpenType(); // how the program was started

    void ReportWizard() const;
    // Reports the start, and what the last session has left.
    void ReportPreviousSession() const;
    // Reports the end, which takes a second, and leaves the action counters to the next session.
    void SaveCounters() const;

private:
    const DownloadService& service_;
};

} // namespace client
