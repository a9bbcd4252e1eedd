#include "plugins/update/updater.h"

#include "platform/debug_text.h"
#include "platform/error.h"
#include "platform/files/path.h"
#include "platform/ipc/window.h"
#include "platform/process/start_program.h"
#include "plugin_support/files/paths.h"

#include <algorithm>

namespace quorel {
namespace {

constexpr std::int32_t forced_upgrade = 1;

// The text comes from outside, so it must not be able to pass for anything but a URL.
bool is_web_url(std::string_view text) {
    const auto begins_with = [text](std::string_view scheme) {
        return platform::equal_ignoring_case(text.substr(0, scheme.size()), scheme);
    };
    const auto is_harmless = [](unsigned char c) {
        return c > ' ' && c != 0x7F && c != '"' && c != '\'' && c != '`';
    };
    return (begins_with("http://") || begins_with("https://")) && std::ranges::all_of(text, is_harmless);
}

} // namespace

std::vector<std::string> updater_options::command_line(const settings_file& settings) const {
    std::vector<std::string> arguments;
    const auto add = [&](const char* option, std::string_view value) {
        if (!value.empty()) arguments.insert(arguments.end(), {option, std::string(value)});
    };
    add("-updatefile", update_file);
    add("-applocation", platform::native_path(plugin_support::get_exe_path()).value_or(""));
    add("-mode", mode);
    add("-error", error);
    add("-settingsfile", platform::native_path(settings.path()).value_or(""));
    if (force) arguments.push_back("-force");
    if (no_update) arguments.push_back("-noupdate");
    return arguments;
}

std::optional<updater_options> on_update_info(update_mode mode, const update_info& info) {
    const bool is_forced = info.upgrade_type == forced_upgrade;
    const bool is_manual = mode == update_mode::manual;
    if (!is_manual && !is_forced && !info.has_update) return std::nullopt;
    return updater_options{.mode = is_manual || is_forced ? "full" : "hidden",
                           .update_file = is_web_url(info.xml_url) ? info.xml_url : "",
                           .force = is_forced,
                           .no_update = !info.has_update};
}

std::optional<updater_options> on_no_answer(update_mode mode, std::string_view error) {
    if (mode != update_mode::manual) return std::nullopt;
    return updater_options{.mode = "full", .error = error, .no_update = true};
}

void start_updater(const updater_options& options, const update_context& context) {
    const std::string folder = plugin_support::get_module_dir(); // without it, PATH would be searched
    if (folder.empty() ||
        !platform::start_program(folder + "Vantrel.exe", options.command_line(context.settings())))
        return platform::write_debug_text("the updater does not start: error " +
                                          std::to_string(platform::last_error()));
    if (options.replaces_program())
        platform::post_window_message(context.main_window, {platform::close_window});
}

} // namespace quorel
