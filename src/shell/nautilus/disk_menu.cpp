#include "shell/nautilus/disk_menu.h"

#include "interfaces/desktop/shell_names.h"
#include "platform/debug_text.h"
#include "platform/error.h"
#include "platform/files/path.h"
#include "platform/process/start_program.h"
#include "platform/settings/registry.h"
#include "platform/text/text.h"
#include "plugin_support/files/paths.h"

namespace nautilus {
namespace {

using platform::registry_key;
using platform::registry_root;

void show_page() {
    // The page needs Qt, which must not enter this process.
    const std::string program = plugin_support::get_module_dir() + "norvek_shell";
    if (!platform::start_program(program, std::vector<std::string>{"properties"}))
        platform::write_debug_text("cannot start norvek_shell: error " +
                                   std::to_string(platform::last_error()));
}

// Returns a label in which no character is underlined.
std::string escape_label(std::string_view name) {
    std::string label;
    for (const char c : name) label.append(c == '_' ? 2 : 1, c);
    return label;
}

} // namespace

void disk_menu::update() {
    worker_.post([this] { run_on_main_loop([this, found = guard(disk{}, read_disk)] { set(found); }); });
}

disk_menu::disk disk_menu::read_disk() {
    const std::string id = virtual_disk_class;
    const std::string computer =
        "Software\\Microsoft\\Windows\\CurrentVersion\\Explorer\\MyComputer\\NameSpace\\";
    const registry_key entry(registry_root::current_user, computer + id);
    const registry_key bag(registry_root::classes_root, "CLSID\\" + id + "\\Instance\\InitPropertyBag");
    const auto name = entry.read_text(""), folder = bag.read_text("Target");
    return name && folder ? disk{*folder, *name} : disk{};
}

void disk_menu::set(const disk& found) {
    if (found == disk_) return;
    disk_ = found;
    if (provider) nautilus_menu_provider_emit_items_updated_signal(provider);
}

GList* disk_menu::items_for(NautilusFileInfo* folder) const {
    const object_ptr<GFile> location(nautilus_file_info_get_location(folder));
    const char* const native = g_file_peek_path(location.get());
    const auto path = native ? platform::from_native_path(native) : std::nullopt;
    if (!path || !platform::equal_ignoring_case(*path, disk_.folder)) return nullptr;
    NautilusMenuItem* const item =
        nautilus_menu_item_new("Norvek::properties", escape_label(disk_.name).c_str(), "", nullptr);
    const auto activate = +[] { guard(show_page); };
    g_signal_connect(item, "activate", activate, nullptr);
    return g_list_append(nullptr, item);
}

} // namespace nautilus
