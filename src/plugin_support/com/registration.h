// Classes in the registry, through which other programs find the library that creates an object.
#pragma once

#include "platform/settings/registry.h"
#include "plugin_support/com/module.h"

#include <string>
#include <string_view>

namespace plugin_support {

// Registers a class of the calling library. Ids are texts, as in the registry.
bool register_class(std::string_view class_id, std::string_view name);
bool unregister_class(std::string_view class_id); // also succeeds if it is not registered

// Returns the path of the library that creates the class's objects, or an empty text.
std::string library_of_class(std::string_view class_id);

// Returns an object of a registered class, or an empty one if it cannot be created.
template <class I>
module_object<I> create_registered_object(std::string_view class_id) {
    const std::string library = library_of_class(class_id);
    guid id;
    return !library.empty() && parse_guid(class_id, id) ? module_object<I>(library, id) : module_object<I>();
}

// For the other keys of a registration. The first creates the key if necessary, the second also succeeds if
// there is none.
bool write_key(const platform::registry_key& key, std::string_view name, std::string_view text);
bool delete_key(const platform::registry_key& key);

} // namespace plugin_support
