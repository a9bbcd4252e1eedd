#pragma once

#include <string>

namespace tarnwick {

// Writes a control file for each task of the media player that has none yet. The folder is a Linux path, to
// which file names are appended as they are, so it ends with "/".
void convert_tasks(const std::string& control_folder);

} // namespace tarnwick
