#pragma once

#include "host/plugin_table.h"
#include "interfaces/host/download_lib_plugin.h"
#include "plugin_support/com/module.h"
#include "plugin_support/files/paths.h"

namespace pindrel {

using plugin_library = plugin_support::module_object<IDownloadLibPlugin>;

// Loads a plug-in from the program's folder, unless its name is a path.
inline plugin_library load_plugin_library(const plugin_entry& entry) {
    if (entry.library.empty()) return {};
    const bool is_path = entry.library.find(':') != std::string::npos;
    return {is_path ? entry.library : plugin_support::get_exe_dir() + entry.library, entry.class_id};
}

} // namespace pindrel
