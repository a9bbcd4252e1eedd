/*
 * Checks which paths lose their icon when something below the sync folder changes, and how these
 * are announced on D-Bus. The path function is called directly. The signal is watched through
 * gdbus on a private bus, so the test sees what another program would see. The expected lines are
 * consumed one after another, so each step relies on the one before.
 */
#include "client/shell/changed_icons.h"

#include "client/event_loop.h"
#include "client/offscreen_application.h"
#include "client/private_bus.h"
#include "support/fast_clock.h"

#include <future>
#include <gmock/gmock.h>

using testing::ElementsAre;
using testing::IsEmpty;

namespace client {
namespace {

TEST(changed_icons, are_those_between_a_path_and_the_root) {
    EXPECT_THAT(paths_up_to_root("C:\\Norvek", "C:\\norvek\\a\\b\\c.txt"),
                ElementsAre("C:\\norvek\\a\\b\\c.txt", "C:\\norvek\\a\\b", "C:\\norvek\\a"));
    // The result runs from the path upwards and leaves out the root, whether or not the root ends
    // in a backslash.
    EXPECT_THAT(paths_up_to_root("C:\\Norvek\\", "C:\\Norvek\\a"), ElementsAre("C:\\Norvek\\a"));
    // "C:\Norvek 2" begins with the same characters as the root but is not inside it, so the path
    // comes back alone, without parents.
    EXPECT_THAT(paths_up_to_root("C:\\Norvek", "C:\\Norvek 2\\a"), ElementsAre("C:\\Norvek 2\\a"));
    EXPECT_THAT(paths_up_to_root("C:\\Norvek", "a"), ElementsAre("a"));
    EXPECT_THAT(paths_up_to_root("", "C:\\a"), IsEmpty());
    EXPECT_THAT(paths_up_to_root("C:\\Norvek", ""), IsEmpty());
}

TEST(changed_icons, are_announced_together_while_norvek_owns_the_name) {
    const fast_clock clock(10);
    const offscreen_application application;
    const private_bus bus;
    private_bus::connection connection(bus, "changed icons"), next(bus, "the next program");
    running_program monitor("gdbus monitor --dest example.norvek.Shell --address " + bus.address());
    // Returns the next line that contains a text, while timers run.
    const auto reported = [&](const char* text) {
        // Reading a line blocks, so it happens on another thread while this one keeps the event
        // loop running. A wait of zero seconds merely asks whether the line is there.
        auto line = std::async(std::launch::async, [&] { return monitor.find_line(text); });
        run_until([&] { return line.wait_for(std::chrono::seconds(0)) == std::future_status::ready; });
        return QString::fromStdString(line.get()).trimmed();
    };
    const QString changed = "/example/norvek/Shell: example.norvek.Shell.Changed ";
    EXPECT_EQ(reported("owner"), "The name example.norvek.Shell does not have an owner");

    std::optional<changed_icons> icons(*connection);
    EXPECT_EQ(reported("owned"), "The name example.norvek.Shell is owned by " + connection->baseService());
    icons->NotifyShellAttributesUpToRoot("", "c:\\norvek\\a");
    // Three calls make one signal: "a" is listed once although it is named twice, and so is "sub",
    // the parent they share. The call with an empty root adds nothing.
    for (const char* const name : {"a", "b", "a"})
        icons->NotifyShellAttributesUpToRoot("C:\\Norvek", "c:\\norvek\\sub\\" + std::string(name));
    EXPECT_EQ(reported("Changed"),
              changed + R"((['c:\\norvek\\sub', 'c:\\norvek\\sub\\a', 'c:\\norvek\\sub\\b'],))");

    // These 1500 different paths gather before the loop runs again. A single signal with an empty
    // list takes the place of so long a list.
    for (int i = 0; i < 1500; ++i)
        icons->NotifyShellAttributesUpToRoot("C:\\Norvek", "c:\\norvek\\" + std::to_string(i));
    EXPECT_EQ(reported("Changed"), changed + "(@as [],)");
    icons->NotifyShellAttributesUpToRoot("C:\\Norvek", "C:\\Norvek\\"); // for very many paths
    EXPECT_EQ(reported("Changed"), changed + "(@as [],)");

    // Created while the first object still owns the name, this one gets it as soon as the first is
    // gone.
    const changed_icons of_next_program(*next);
    icons.reset();
    EXPECT_EQ(reported("owned"), "The name example.norvek.Shell is owned by " + next->baseService());
}

} // namespace
} // namespace client
