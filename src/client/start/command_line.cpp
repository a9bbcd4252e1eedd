#include "client/start/command_line.h"

#include "plugin_support/text/no_case.h"

namespace client {
namespace {

struct known_argument {
    std::string_view text;
    start_kind kind;
};

constexpr known_argument known_arguments[] = {
    {"quickmere_auto_startup", {.name = "quickmere_auto_startup", .waits = true}},
    {"quickmere_install_startup", {.name = "quickmere_install_startup", .ends_older = true}},
    {"quickmere_disk_startup", {.name = "quickmere_disk_startup"}},
    {"quickmere_quick_startup", {.name = "quickmere_quick_startup"}},
    {"quickmere_start_startup", {.name = "quickmere_start_startup"}},
    {"", {.name = "quickmere_main_startup"}},
    {"-package", {.name = "quickmere_pcakge_startup", .waits = true, .shows_package = true}},
};

} // namespace

std::string join_arguments(std::span<char* const> arguments) {
    std::string joined;
    for (const std::string_view argument : arguments.subspan(arguments.empty() ? 0 : 1))
        joined.append(joined.empty() ? "" : " ").append(argument);
    return joined;
}

start_kind ParseCommandLine(std::string_view arguments) {
    for (const auto& [text, kind] : known_arguments)
        if (plugin_support::equals_no_case(text, arguments)) return kind;
    return {};
}

bool is_restart(std::string_view arguments) {
    return arguments.find("restart_by_yourself") != std::string_view::npos;
}

} // namespace client
