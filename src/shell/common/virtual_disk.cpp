#include "shell/common/virtual_disk.h"

#include "interfaces/desktop/shell_names.h"
#include "platform/desktop/bookmarks.h"
#include "platform/process/module.h"
#include "platform/settings/registry.h"
#include "shell/common/change_signal.h"
#include "shell/common/conversions.h"
#include "shell/common/locale.h"

#include <algorithm>
#include <optional>
#include <variant>

namespace shell {
namespace {

using platform::registry_key;

const std::string class_id = virtual_disk_class;
const std::string property_page_id = "{4FD2B970-39AA-4F42-9752-BEA582663920}";
const char* const handler_list = "\\shellex\\PropertySheetHandlers";
const std::string computer_id = "{20D04FE0-3AEA-1069-A2D8-08002B30309D}";

registry_key user_key(const std::string& path) {
    return {platform::registry_root::current_user, path};
}

registry_key class_key(const std::string& below = "") {
    return {platform::registry_root::classes_root, "CLSID\\" + class_id + below};
}

registry_key computer_entry() {
    return user_key("Software\\Microsoft\\Windows\\CurrentVersion\\Explorer\\MyComputer\\NameSpace\\" +
                    class_id);
}

registry_key places_bar() {
    return user_key("Software\\Microsoft\\Windows\\CurrentVersion\\Policies\\Comdlg32\\PlacesBar");
}

struct class_value {
    std::string key; // below the class's
    std::string name;
    std::variant<std::string, std::uint32_t> data;

    bool write() const {
        const registry_key place = class_key(key);
        if (!place.create()) return false;
        const auto* const text = std::get_if<std::string>(&data);
        return text ? place.write_text(name, *text) : place.write_number(name, std::get<std::uint32_t>(data));
    }
};

bool write_class(std::string_view display_name, std::string_view folder) {
    constexpr std::uint32_t attributes = 0xF8800148; // a folder of the file system that takes dropped files
    const class_value values[] = {
        {"", "", std::string(display_name)},
        {"", "InfoTip", to_utf8(LoadLocaleString(308))},
        {"\\InprocServer32", "", "shdocvw.dll"},
        {"\\InprocServer32", "ThreadingModel", "Apartment"},
        {"\\Instance", "CLSID", "{0afaced1-e828-11d1-9187-b532f1e9575d}"},
        {"\\Instance\\InitPropertyBag", "Target", std::string(folder)},
        {"\\DefaultIcon", "", platform::program_path() + ",0"},
        {"\\ShellFolder", "Attributes", attributes},
        {"\\ShellFolder", "PinToNameSpaceTree", ""},
        {"\\ShellFolder", "QueryForOverlay", ""},
        {"\\ShellFolder", "wantsFORPARSING", ""},
    };
    return std::ranges::all_of(values, &class_value::write);
}

bool AddToPlacesBar() {
    const registry_key bar = places_bar();
    if (!bar.create()) return false;
    const std::string place = "::" + computer_id + "::" + class_id;
    const bool is_listed = bar.read_text("place4").value_or("").starts_with(place);
    const bool result = is_listed || bar.write_text("place4", place);
    constexpr std::uint32_t usual_places[] = {8, 0, 5, 0x11}; // recent files, desktop, documents, computer
    for (int i = 0; i < 4; ++i) bar.write_number("place" + std::to_string(i), usual_places[i]);
    return result;
}

// Returns the bookmark that was added with the keys. They are what tells it from the user's own.
std::optional<platform::bookmark> own_bookmark() {
    auto folder = class_key("\\Instance\\InitPropertyBag").read_text("Target");
    auto label = class_key().read_text("");
    if (!folder || !label) return std::nullopt;
    return platform::bookmark{std::move(*folder), std::move(*label)};
}

} // namespace

bool RegisterVirtualDisk(std::string_view display_name, std::string_view folder) {
    const auto old = own_bookmark();
    const bool is_class_written = write_class(display_name, folder);
    class_key(handler_list + ("\\" + property_page_id)).create();
    if (is_class_written && computer_entry().create()) {
        computer_entry().write_text("", display_name);
        NotifyShellFolderChanged();
    }
    const bool is_in_places_bar = AddToPlacesBar();
    return is_class_written &&
           platform::add_bookmark({std::string(folder), std::string(display_name)}, old) && is_in_places_bar;
}

bool UnregisterVirtualDisk() {
    // While the bookmark stands, the keys have to stay too: nothing else tells that it is ours.
    if (const auto own = own_bookmark(); own && !platform::remove_bookmark(*own)) return false;
    computer_entry().delete_tree();
    class_key().delete_tree();
    NotifyShellFolderChanged();
    constexpr std::uint32_t network = 18;
    return places_bar().write_number("place4", network);
}

bool IsVirtualDiskRegistered() {
    const auto own = own_bookmark();
    return own && platform::has_bookmark(*own);
}

std::vector<std::string> property_sheet_handlers() {
    return class_key(handler_list).subkeys();
}

} // namespace shell
