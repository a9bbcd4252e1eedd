/*
 * Checks the list that PrepareMenu makes of a menu_state, without showing a menu. The fixture
 * fills the state of a logged-in account with a folder; a test changes some fields and compares
 * the items, which are written as short strings for that. PrepareMenu is called afresh for each
 * look at the items, so a change to the state shows in the next one. The expected texts are
 * English, so the language has to be set before the texts are loaded.
 */
#include "client/tray/menu_items.h"

#include "client/text/locale.h"
#include "support/environment.h"

#include <gmock/gmock.h>

namespace {

using namespace client;
using testing::ElementsAre;

// Writes an item as "-", as its text, or as "(its text)" if it is greyed. Words of sub-menus follow a ">".
std::string line(const menu_item& item) {
    if (item.is_separator()) return "-";
    std::string text = item.text.toStdString();
    if (!item.enabled) text = '(' + text + ')';
    // Calls itself for the inner items, so a greyed one gets its own brackets. An item "Help" with
    // "Forum" inside becomes "Help >Forum".
    for (const menu_item& inner : item.sub_menu) text += " >" + line(inner);
    return text;
}

class tray_menu_items : public testing::Test {
protected:
    tray_menu_items() {
        // The body runs after the members are constructed, so english_ is in place when the texts
        // are loaded. The destructor releases them before english_ goes.
        CLocaleModule::Instance().Load(0);
        state.status = {status_kind::logged_in, status_icon::synced, ""};
        // 3 * 2^30 bytes of 10 * 2^30, which the menu shows as "3.00GB (30.0%) of 10.00GB used".
        state.space = {3'221'225'472, 10'737'418'240};
        state.transfer.value = 1;
        state.account = "anna_b@example.org";
        state.has_sync_folder = true;
    }
    ~tray_menu_items() override { CLocaleModule::Instance().Release(); }

    std::vector<std::string> lines() const {
        std::vector<std::string> all;
        for (const menu_item& item : PrepareMenu(state)) all.push_back(line(item));
        return all;
    }
    // Returns the lines between the quota and the pause item.
    std::vector<std::string> transfer_lines() const {
        const std::vector<std::string> all = lines();
        // Six items come before the transfers: folder, web site, separator, account, quota,
        // separator. The state must therefore be logged in, with a folder and not paused, or these
        // bounds do not fit.
        return {all.begin() + 6, std::ranges::find(all, "Pause syncing")};
    }
    // Looks at the top level alone, not into sub-menus. If the command is not there, the result is
    // an item with the id 0.
    menu_item find(menu_command command) const {
        for (const menu_item& item : PrepareMenu(state))
            if (item.id == static_cast<int>(command)) return item;
        return {.id = 0};
    }

    const environment english_{{"LC_ALL", "LC_MESSAGES", "LANG", "LANGUAGE"}, {{"LANG", "en_US.UTF-8"}}};
    menu_state state;
};

constexpr auto help = "Help >Help pages >Forum >Tasks >About Norvek";

TEST_F(tray_menu_items, hold_all_commands_of_an_account_with_a_folder) {
    EXPECT_THAT(lines(), ElementsAre("Open folder", "Open web site", "-", "(anna_b@example.org)",
                                     "(3.00GB (30.0%) of 10.00GB used)", "-", "(Up to date)", "Pause syncing",
                                     "-", "Invite friends", "-", "Options…", help, "-", "Quit"));
    EXPECT_TRUE(find(menu_command::open_folder).is_default);
    state.paused = true;
    EXPECT_EQ(line(find(menu_command::pause)), "Resume syncing");
}

TEST_F(tray_menu_items, have_no_separator_without_a_group) {
    state.has_sync_folder = false;
    EXPECT_THAT(lines(),
                ElementsAre("(anna_b@example.org)", "(3.00GB (30.0%) of 10.00GB used)", "-", "(Up to date)",
                            "Pause syncing", "-", "Invite friends", "-", "Options…", help, "-", "Quit"));
    // Logging out takes away the account, the quota, the pause and the invitation together with
    // their separators, so that none stands first, last or beside another.
    state.status.kind = status_kind::logged_out;
    EXPECT_THAT(lines(), ElementsAre("(Not logged in)", "-", "Options…", help, "-", "Quit"));
    state.has_sync_folder = true;
    EXPECT_THAT(lines(),
                ElementsAre("Open folder", "-", "(Not logged in)", "-", "Options…", help, "-", "Quit"));
}

TEST_F(tray_menu_items, offer_to_verify_the_address) {
    EXPECT_EQ(find(menu_command::account).image, menu_image::account);
    // A value of 0 stands for an address that is not verified. The item can then be chosen, as the
    // missing brackets show.
    state.transfer.value = 0;
    EXPECT_EQ(line(find(menu_command::account)), "anna_b@example.org (not verified)");
    EXPECT_EQ(find(menu_command::account).image, menu_image::unverified);
}

TEST_F(tray_menu_items, tell_what_the_engine_does) {
    // A text of the engine replaces the built-in one, except while paused. A ';' separates lines
    // and an empty part yields none, so the four parts of the last case give three lines. A line
    // can be chosen if the icon is working and `active` is true; "Nearly done" is active, but
    // stays grey beside the synced icon.
    const struct {
        status_icon icon;
        const char* text;
        bool active;
        std::vector<std::string> lines;
    } cases[] = {
        {status_icon::synced, "", false, {"(Up to date)"}},
        {status_icon::synced, "Nearly done", true, {"(Nearly done)"}},
        {status_icon::warning, "", false, {"(Cannot sync: no space left, or no sync folder)"}},
        {status_icon::warning, "2 file(s) waiting", false, {"(2 file(s) waiting)"}},
        {status_icon::paused, "Uploading 2 file(s), show details", true, {"(Paused)"}},
        {status_icon::working, "", false, {"(Syncing…)"}},
        {status_icon::working, "Preparing 4 file(s)", false, {"(Preparing 4 file(s))"}},
        {status_icon::working,
         "Uploading 2 file(s), show details",
         true,
         {"Uploading 2 file(s), show details"}},
        // The item for the transfers is the line about them, or else the last.
        {status_icon::working, "Indexing 3 file(s);Checking", false, {"(Indexing 3 file(s))", "(Checking)"}},
        {status_icon::working,
         "Indexing 3 file(s);;Uploading 2 file(s), show details;5 file(s) waiting",
         true,
         {"(Indexing 3 file(s))", "Uploading 2 file(s), show details", "(5 file(s) waiting)"}},
    };
    for (const auto& [icon, text, active, expected] : cases) {
        state.status.icon = icon;
        state.transfer = {active, text, 1};
        EXPECT_EQ(transfer_lines(), expected) << text;
    }
    // The last case with its three lines is still set here; choosing a folder puts a single line
    // in their place.
    state.is_choosing_folder = true; // and the engine says what it likes
    EXPECT_THAT(transfer_lines(), ElementsAre("(Setting up the sync folder…)"));
}

} // namespace
