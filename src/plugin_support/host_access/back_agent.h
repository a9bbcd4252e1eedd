#pragma once

#include "interfaces/com/com_ptr.h"
#include "interfaces/servers/back_agent.h"
#include "plugin_support/files/temp_filename.h"

namespace plugin_support {

// The tracker agent, as looked up by this library's Load; null if there is none.
inline com_ptr<IBackAgent> module_back_agent;

// Returns true if the file's extension is in the tracker agent's list.
inline bool is_back_agent_listed_ext(std::string_view file_name) {
    const std::string ext = get_file_ext_lower(file_name);
    return module_back_agent &&
           module_back_agent->IsListedExtension(static_cast<std::uint32_t>(ext.size()), ext.data()) == 1;
}

} // namespace plugin_support
