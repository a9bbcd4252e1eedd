// The sync folder's place on the user's desktop. Paths have the system's form.
#pragma once

#include <string_view>

class QDBusConnection;

namespace client {

// Starting Norvek when the user logs in to the desktop.
void SetAutoStart(bool on);
bool IsAutoStart();
// Makes an entry that starts the wizard of a new installation start Norvek as usual.
void ReplacePackageStart();
// Makes all entries that start another copy of Norvek, or the program without its launcher, start this
// program's launcher.
void StartThroughLauncher();

// Offers Norvek in the desktop's menu of programs, and on the desktop itself unless that would be synced.
bool CreateShortcut(std::string_view sync_folder);

// Gives the sync folder Norvek's icon, unless it has one of the user's or is the desktop itself. This happens
// in the background, and nothing is written into the folder.
void WriteFolderDesktopIni(std::string_view folder);
// Takes Norvek's icon off again.
void RemoveFolderIcon(std::string_view folder);

// The entry that copies files into the sync folder.
bool CreateSendToShortcut(std::string_view folder);
bool DeleteSendToShortcut();

// Opens a folder in the file manager. Does nothing for a file.
void open_folder(std::string_view folder);
// Opens the folder of a file or folder, with that selected. Does nothing if it does not exist.
void open_and_select(std::string_view path);
void open_and_select(std::string_view path, const QDBusConnection& bus); // on which the file manager is
// Opens a web page in the user's browser. Returns false if that cannot be started, or for another kind of
// URL.
bool OpenUrlInBrowser(std::string_view url);

} // namespace client
