/*
 * Checks how the words after the program's name are turned into the kind of start, by running a
 * table of command lines through the same joining and parsing steps.
 */
#include "client/start/command_line.h"

#include <gtest/gtest.h>

namespace {

using namespace client;

struct known_start {
    std::vector<const char*> arguments;
    std::string_view name;
    bool waits, shows_package, is_restart;
};

TEST(command_line, tells_what_the_program_was_started_for) {
    // A known word counts in capitals too, but not with a leading space or a second word; the name
    // is then empty. A restart also leaves the name empty and is told by is_restart alone.
    const known_start starts[] = {
        {{}, "quickmere_main_startup", false, false, false},
        {{"QuickMere_Auto_Startup"}, "quickmere_auto_startup", true, false, false},
        {{" quickmere_auto_startup"}, "", false, false, false},
        {{"quickmere_disk_startup", "x"}, "", false, false, false},
        {{"-package"}, "quickmere_pcakge_startup", true, true, false},
        {{"restart_by_yourself"}, "", false, false, true},
        {{restart_argument.data()}, "", false, false, true},
        {{"-RESTART_by_yourself"}, "", false, false, false},
    };
    for (auto [arguments, name, waits, shows_package, restarts] : starts) {
        // The row was copied by the loop, so the program's path can be put in front, as in argv.
        arguments.insert(arguments.begin(), "/opt/norvek/Norvek");
        std::vector<char*> words;
        // The words point to constant text, so join_arguments must not write to them.
        for (const char* const word : arguments) words.push_back(const_cast<char*>(word));
        const std::string joined = join_arguments(words);
        const start_kind kind = ParseCommandLine(joined);
        EXPECT_EQ(std::tuple(kind.name, kind.waits, kind.shows_package, is_restart(joined)),
                  std::tuple(name, waits, shows_package, restarts))
            << joined;
    }
}

} // namespace
