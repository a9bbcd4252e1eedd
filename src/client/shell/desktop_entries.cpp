// Norvek's entries in the lists of the desktop: programs to start, at log-in or by the user, and places to
// send files to.
#include "client/images/images.h"
#include "client/machine/folder_checks.h"
#include "client/shell/shell_integration.h"
#include "client/text/conversions.h"
#include "client/text/locale.h"
#include "platform/desktop/desktop_entry.h"
#include "platform/files/path.h"
#include "platform/files/real_path.h"
#include "platform/files/whole_file.h"
#include "platform/process/module.h"
#include "platform/settings/registry.h"
#include "platform/text/text.h"
#include "plugin_support/files/files.h"

#include <QStandardPaths>
#include <algorithm>

namespace client {
namespace {

using platform::entry_folder;

constexpr std::string_view autostart_file = "norvek.desktop";
// Goes into both the registry value and the desktop entry.
constexpr std::string_view autostart_argument = "quickmere_auto_startup";

// Makes the part that all entries have in common; callers add categories or the taking of files.
platform::desktop_entry entry_for(std::vector<std::string> command) {
    return {.name = to_utf8(LoadLocaleString(shared_text::folder_name)),
            .icon = to_utf8(image_path("norvek-48.png")),
            .command = std::move(command)};
}

// The name of the files in the lists that have no name of their own for Norvek.
std::string entry_file() {
    return to_utf8(LoadLocaleString(255));
}

// Returns what starts Norvek, or nullopt if its program has no Linux path.
std::optional<std::string> start_command() {
    const auto native = platform::native_path(platform::program_path());
    return native ? std::optional(platform::launcher_of(*native)) : std::nullopt;
}

// Returns whether an entry's text starts Norvek, but not through this launcher.
bool starts_otherwise(std::string_view text, std::string_view launcher) {
    // The argument's beginning must follow the program, with or without a closing quote, as in
    // "/opt/Norvek quickmere_disk_startup". A mere folder of that name does not match, nor does an
    // empty text, so an entry that could not be read is left alone.
    constexpr std::string_view programs[] = {"/Norvek", "/norvek-launcher"};
    return text.find(launcher) == text.npos && std::ranges::any_of(programs, [&](std::string_view program) {
               return text.find(std::string(program) + " quickmere_") != text.npos ||
                      text.find(std::string(program) + "\" quickmere_") != text.npos;
           });
}

// Serves both the list of applications and the icon on the desktop, which therefore start Norvek
// alike.
platform::desktop_entry menu_entry(const std::string& start) {
    platform::desktop_entry entry = entry_for({start, "quickmere_disk_startup"});
    entry.categories = "Network;FileTransfer;";
    return entry;
}

std::string desktop_folder() {
    return to_utf8(QStandardPaths::writableLocation(QStandardPaths::DesktopLocation));
}

// Returns the desktop's own folder, as a Linux path, or an empty text if no icon may be put there. Users who
// want none let the home stand for it.
std::string folder_for_icons(std::string_view sync_folder) {
    const std::string native = desktop_folder();
    const auto folder = platform::from_native_path(native);
    // An icon inside the sync folder would be one more file among the user's synced ones, so such
    // a desktop is refused too.
    const bool is_usable = folder && plugin_support::is_directory(*folder) &&
                           !platform::is_within(GetMostFreeFixedDrive(), *folder) &&
                           !platform::is_within(*folder, sync_folder);
    return is_usable ? native : "";
}

} // namespace

// Keeps two records in step, the Run value in the registry and the desktop's autostart entry.
// IsAutoStart() asks only the second.
void SetAutoStart(bool on) {
    const platform::registry_key run(platform::registry_root::current_user,
                                     "SOFTWARE\\Microsoft\\Windows\\CurrentVersion\\Run");
    run.create();
    if (!on) {
        run.delete_value("Norvek");
        platform::remove_desktop_entry(entry_folder::autostart, autostart_file);
        return;
    }
    // The path is quoted, as it may contain spaces, and the argument follows outside the quotes.
    const std::string command = '"' + platform::program_path() + "\" " + std::string(autostart_argument);
    // A value that differs only in case is left as it is, which saves a write.
    if (!platform::equal_ignoring_case(run.read_text("Norvek").value_or(""), command))
        run.write_text("Norvek", command);
    // Without a Linux path for the program there is no command to write, and only the registry
    // value is set.
    if (const auto start = start_command())
        platform::write_desktop_entry(entry_folder::autostart, autostart_file,
                                      entry_for({*start, std::string(autostart_argument)}));
}

bool IsAutoStart() {
    return platform::is_desktop_entry_enabled(entry_folder::autostart, autostart_file);
}

void ReplacePackageStart() {
    const std::string command = platform::command_of_desktop_entry(entry_folder::autostart, autostart_file);
    // An entry that is switched off stays so, because SetAutoStart(true) would enable it again. It
    // writes the whole entry anew, with the present start command.
    if (IsAutoStart() && command.find("-package") != command.npos) SetAutoStart(true);
}

// Moves existing entries to the launcher, and does nothing if Norvek is not started through one.
// Each of the three places is rewritten only if its present text starts Norvek in another way, so
// an entry that the user has removed does not come back.
void StartThroughLauncher() {
    const auto start = start_command();
    if (!start || !start->ends_with("/norvek-launcher")) return;
    const auto is_other = [&](entry_folder folder, std::string_view file) {
        return starts_otherwise(platform::command_of_desktop_entry(folder, file), *start);
    };
    // Asks first whether autostart is on, for the same reason as ReplacePackageStart().
    if (IsAutoStart() && is_other(entry_folder::autostart, autostart_file)) SetAutoStart(true);
    if (is_other(entry_folder::applications, entry_file()))
        platform::write_desktop_entry(entry_folder::applications, entry_file(), menu_entry(*start));
    // Looks in the desktop folder itself and not through folder_for_icons(): this is about an icon
    // that is there already, not about where a new one may go.
    const std::string icon = desktop_folder() + '/' + entry_file();
    const auto path = platform::from_native_path(icon);
    // The icon is a file outside the lists, so its whole text is searched instead of its command.
    // If it cannot be read, it counts as empty and is not written.
    if (path && starts_otherwise(platform::read_whole_file(*path).value_or(""), *start))
        platform::write_desktop_icon(icon, menu_entry(*start));
}

bool CreateShortcut(std::string_view sync_folder) {
    const auto start = start_command();
    if (!start) return false;
    const platform::desktop_entry entry = menu_entry(*start);
    // The icon is an extra: whether it is left out or fails, the result tells only of the entry in
    // the list of applications.
    if (const std::string desktop = folder_for_icons(sync_folder); !desktop.empty())
        platform::write_desktop_icon(desktop + '/' + entry_file(), entry);
    return platform::write_desktop_entry(entry_folder::applications, entry_file(), entry);
}

bool CreateSendToShortcut(std::string_view folder) {
    const std::string file = entry_file();
    const auto native = platform::native_path(folder);
    // Both are needed: the name for the entry's file, and the Linux path because cp knows no
    // other.
    if (file.empty() || !native) return false;
    // The target comes first, with -t, so that the files to send can follow at the end. With
    // numbered backups a file of the same name is not lost: an existing a.txt becomes a.txt.~1~
    // before the new one takes its place. -r lets folders be sent as well.
    platform::desktop_entry entry = entry_for({"cp", "-r", "--backup=numbered", "-t", *native});
    entry.takes_files = true;
    return platform::write_desktop_entry(entry_folder::send_to, file, entry);
}

// Finds the entry by the same name that CreateSendToShortcut() gives it. Without a name nothing is
// removed and the result is false.
bool DeleteSendToShortcut() {
    const std::string file = entry_file();
    return !file.empty() && platform::remove_desktop_entry(entry_folder::send_to, file);
}

} // namespace client
