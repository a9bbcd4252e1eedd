// What the program was started for, from its arguments.
#pragma once

#include <span>
#include <string>
#include <string_view>

namespace client {

struct start_kind {
    std::string_view name;      // for the statistics; empty if they have none for this start
    bool waits = false;         // until the desktop is up
    bool shows_package = false; // the package wizard, instead of logging in
    bool ends_older = false;    // a running Norvek of another build makes way for this one
};

// Returns the arguments joined by blanks, without the program's own path.
std::string join_arguments(std::span<char* const> arguments);

start_kind ParseCommandLine(std::string_view arguments);

// Returns true for a program that was started by its predecessor, which may not have ended yet, so that the
// user logs in anew.
bool is_restart(std::string_view arguments);
inline constexpr std::string_view restart_argument = "-restart_by_yourself";

} // namespace client
