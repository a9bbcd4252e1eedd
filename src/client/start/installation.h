// What each start does for the installation.
#pragma once

namespace client {

// Lets the crash reporter watch this process, if it is installed.
void RegisterCrashHandler();

// Deletes the copies that the file manager's extension has made of itself.
void DeleteOldOverlayCopies();

} // namespace client
