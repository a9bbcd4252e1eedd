// How the tray program, its page and the file manager's extension find each other.
#pragma once

// The name that the tray program owns on the session's bus while it runs, and the interface of its signal
// "Changed": (as), paths in the system's form. None stands for everything, also the virtual disk.
inline constexpr const char* shell_bus_name = "example.norvek.Shell";

// The class id of the virtual disk, the sync folder among the places of the file manager.
inline constexpr const char* virtual_disk_class = "{0A17B3CE-E591-426b-A3C1-E8D9F163F21E}";
