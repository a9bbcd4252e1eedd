#include "plugin_support/com/registration.h"

#include "platform/error.h"
#include "plugin_support/files/paths.h"

namespace plugin_support {
namespace {

using platform::registry_key;

registry_key class_key(std::string_view class_id, std::string_view below = "") {
    return {platform::registry_root::classes_root, std::string("CLSID\\").append(class_id).append(below)};
}

registry_key server_key(std::string_view class_id) {
    return class_key(class_id, "\\InprocServer32");
}

} // namespace

bool register_class(std::string_view class_id, std::string_view name) {
    const std::string library = get_module_path();
    return !library.empty() && write_key(class_key(class_id), "", name) &&
           write_key(server_key(class_id), "", library) &&
           write_key(server_key(class_id), "ThreadingModel", "Apartment");
}

bool unregister_class(std::string_view class_id) {
    return delete_key(class_key(class_id));
}

std::string library_of_class(std::string_view class_id) {
    return server_key(class_id).read_text("").value_or("");
}

bool write_key(const registry_key& key, std::string_view name, std::string_view text) {
    return key.create() && key.write_text(name, text);
}

bool delete_key(const registry_key& key) {
    return key.delete_tree() || platform::last_error() == platform::file_not_found;
}

} // namespace plugin_support
