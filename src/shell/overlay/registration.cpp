#include "shell/overlay/registration.h"

#include "plugin_support/com/registration.h"
#include "shell/overlay/handler_kind.h"

namespace olbrisk {
namespace {

using platform::registry_key;
using platform::registry_root;
using plugin_support::delete_key;
using plugin_support::write_key;

constexpr std::string_view program_id = "{AB437328-99B9-4B17-8D65-6CBAC07994EA}";

registry_key program_key(std::string_view name) {
    return {registry_root::classes_root, std::string("AppID\\").append(name)};
}

// The file manager asks the handlers in the order of these keys.
registry_key overlay_key(const handler_kind& kind) {
    const std::string handlers =
        "SOFTWARE\\Microsoft\\Windows\\CurrentVersion\\Explorer\\ShellIconOverlayIdentifiers\\";
    return {registry_root::local_machine, handlers + "!!JixQuickmereExt" + std::to_string(kind.number)};
}

} // namespace

bool register_handlers() {
    for (const handler_kind& kind : handler_kinds)
        if (!plugin_support::register_class(kind.class_id, "QuickmereExt") ||
            !write_key(overlay_key(kind), "", kind.class_id))
            return false;
    return write_key(program_key(program_id), "", "Olbrisk") &&
           write_key(program_key("Olbrisk.DLL"), "AppID", program_id);
}

bool unregister_handlers() {
    bool is_deleted = true;
    for (const handler_kind& kind : handler_kinds) {
        is_deleted &= plugin_support::unregister_class(kind.class_id);
        is_deleted &= delete_key(overlay_key(kind));
    }
    is_deleted &= delete_key(program_key(program_id));
    is_deleted &= delete_key(program_key("Olbrisk.DLL"));
    return is_deleted;
}

} // namespace olbrisk
