#include "shell/properties/registration.h"

#include "platform/error.h"
#include "plugin_support/com/guid_text.h"
#include "plugin_support/com/registration.h"
#include "shell/properties/norvek_shell_prop.h"

namespace pellory {
namespace {

using plugin_support::write_key;

constexpr std::string_view class_name = "NorvekShellProp Class";
const std::string program_id = "Pellory.NorvekShellProp";
const std::string versioned_program_id = program_id + ".1";

platform::registry_key key(const std::string& path) {
    return {platform::registry_root::classes_root, path};
}

platform::registry_key handler_list() {
    return key("VIRFOLDER\\shellex\\PropertySheetHandlers");
}

std::string class_id() {
    return plugin_support::guid_to_string(CNorvekShellProp::class_id);
}

} // namespace

bool register_page() {
    const std::string id = class_id();
    return write_key(key(versioned_program_id), "", class_name) &&
           write_key(key(versioned_program_id + "\\CLSID"), "", id) &&
           write_key(key(program_id), "", class_name) && write_key(key(program_id + "\\CLSID"), "", id) &&
           write_key(key(program_id + "\\CurVer"), "", versioned_program_id) &&
           plugin_support::unregister_class(id) && plugin_support::register_class(id, class_name) &&
           write_key(handler_list(), class_name, id);
}

bool unregister_page() {
    bool is_deleted =
        handler_list().delete_value(class_name) || platform::last_error() == platform::file_not_found;
    is_deleted &= plugin_support::unregister_class(class_id());
    is_deleted &= plugin_support::delete_key(key(program_id));
    is_deleted &= plugin_support::delete_key(key(versioned_program_id));
    return is_deleted;
}

} // namespace pellory
