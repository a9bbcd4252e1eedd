// The folders in the side bars of file managers and file dialogs: the lines of "gtk-3.0/bookmarks". They are
// the user's, who may have a line of their own for a folder that a program adds. So a line is known by its
// folder and its label together; one that the user has renamed is no longer the program's.
#pragma once

#include <optional>
#include <string>

namespace platform {

struct bookmark {
    std::string folder; // a path in the system's form
    std::string label;  // a single line
};

bool has_bookmark(const bookmark& which);

// Adds a bookmark: in place of `old` if that is there, else as the last one.
bool add_bookmark(const bookmark& added, const std::optional<bookmark>& old = {});

// Returns true if the bookmark is gone, or was not there.
bool remove_bookmark(const bookmark& which);

} // namespace platform
