#pragma once

#include "interfaces/desktop/shell_icon_overlay_identifier.h"
#include "plugin_support/com/module.h"

#include <string>
#include <vector>

namespace nautilus {

// The handlers of icons that the registry lists, in the order of their keys. One thread creates, uses and
// destroys them.
class icon_handlers {
public:
    icon_handlers();

    // Returns the name of the emblem for a path, or an empty text if no handler claims it. This may take
    // seconds.
    std::string find_emblem(const std::string& path) const;

private:
    struct handler {
        plugin_support::module_object<IShellIconOverlayIdentifier> object;
        std::string emblem;
    };
    std::vector<handler> handlers_;
};

} // namespace nautilus
