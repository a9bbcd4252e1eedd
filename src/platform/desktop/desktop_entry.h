// Desktop entries: the files that tell a desktop which programs it shall start or offer. All paths here are
// Linux paths.
#pragma once

#include <string>
#include <string_view>
#include <vector>

namespace platform {

struct desktop_entry {
    std::string name;
    std::string icon;                 // the path of a picture
    std::vector<std::string> command; // the program and its arguments
    bool takes_files = false;         // the paths of the chosen files follow the arguments
    std::string categories;           // for menus, such as "Network;FileTransfer;"
};

// Where desktops look for the user's entries.
enum class entry_folder {
    autostart,    // started when the user logs in
    send_to,      // offered for files, in Thunar's menu
    applications, // offered in the desktop's menu of programs
};

// Writes an entry and enables it. Whatever else the user or a desktop has put into its file stays.
bool write_desktop_entry(entry_folder folder, std::string_view file_name, const desktop_entry& entry);
// The same for the file that is an icon on the desktop. It is also marked as safe to start: by its mode, and
// for XFCE by its checksum.
bool write_desktop_icon(const std::string& file, const desktop_entry& entry);

// Deletes an entry. If it is a link, that stays and the entry is disabled. Returns true if there was none.
bool remove_desktop_entry(entry_folder folder, std::string_view file_name);

// Returns false if there is no such entry, or if the user has disabled it.
bool is_desktop_entry_enabled(entry_folder folder, std::string_view file_name);

// Returns the command line of an entry, or an empty text if there is none.
std::string command_of_desktop_entry(entry_folder folder, std::string_view file_name);

// Returns what an entry has to start for a program: the script "norvek-launcher" if it lies beside it, else
// the program itself.
std::string launcher_of(const std::string& program);

} // namespace platform
