// The updater, "Vantrel.exe" beside this library. It is a program of its own, which downloads and installs
// updates; the update control only tells it what to do.
#pragma once

#include "plugins/update/update_context.h"

#include <optional>
#include <string_view>
#include <vector>

namespace quorel {

struct updater_options {
    std::string_view mode;   // "full" has windows, "hidden" has none, "install" finishes an update
    std::string update_file; // the URL of the update's description; empty if there is none
    std::string_view error;  // why the update server has not answered: "timeout" or "connect"
    bool force = false;      // the user cannot refuse the update
    bool no_update = false;  // there is none, as far as is known

    // Returns true if the program has to end, so that it can be replaced.
    bool replaces_program() const { return force || mode == "install"; }

    // Returns the arguments for the updater. All paths in them are Linux paths.
    std::vector<std::string> command_line(const settings_file& settings) const;
};

// What the update server has answered.
struct update_info {
    std::string xml_url; // describes the update
    std::int32_t upgrade_type = 0;
    bool has_update = false;
};

// Each returns what the updater is to do after a check of this kind, or nothing if it is not to start. Only
// whoever has asked for a check is shown that there is no update, or no answer.
std::optional<updater_options> on_update_info(update_mode mode, const update_info& info);
std::optional<updater_options> on_no_answer(update_mode mode, std::string_view error);

// Starts the updater, and asks the program's main window to close if the updater replaces the program. If it
// does not start, the program stays.
void start_updater(const updater_options& options, const update_context& context);

} // namespace quorel
