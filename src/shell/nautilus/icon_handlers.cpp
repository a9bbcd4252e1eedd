#include "shell/nautilus/icon_handlers.h"

#include "platform/settings/registry.h"
#include "platform/text/text.h"
#include "plugin_support/com/registration.h"

namespace nautilus {
namespace {

using platform::registry_key;
using platform::registry_root;

// Nautilus takes an emblem only by its name in the icon theme. That of "synced.ico" is "norvek-synced".
std::string emblem_of(IShellIconOverlayIdentifier& handler) {
    std::u16string buffer(32 * 1024, u'\0');
    std::int32_t index = 0;
    std::uint32_t flags = 0;
    if (failed(
            handler.GetOverlayInfo(buffer.data(), static_cast<std::int32_t>(buffer.size()), &index, &flags)))
        return {};
    std::string name = platform::to_utf8(buffer.c_str());
    name.erase(0, name.rfind('\\') + 1);
    return "norvek-" + name.substr(0, name.rfind('.'));
}

} // namespace

icon_handlers::icon_handlers() {
    const std::string list =
        "SOFTWARE\\Microsoft\\Windows\\CurrentVersion\\Explorer\\ShellIconOverlayIdentifiers";
    for (const std::string& name : registry_key(registry_root::local_machine, list).subkeys()) {
        const registry_key entry(registry_root::local_machine, list + '\\' + name);
        auto handler = plugin_support::create_registered_object<IShellIconOverlayIdentifier>(
            entry.read_text("").value_or(""));
        std::string emblem = handler ? emblem_of(*handler) : "";
        if (!emblem.empty()) handlers_.push_back({std::move(handler), std::move(emblem)});
    }
}

std::string icon_handlers::find_emblem(const std::string& path) const {
    const std::u16string wide = platform::to_utf16(path);
    for (const handler& asked : handlers_)
        if (asked.object->IsMemberOf(wide.c_str(), 0) == S_OK) return asked.emblem;
    return {};
}

} // namespace nautilus
