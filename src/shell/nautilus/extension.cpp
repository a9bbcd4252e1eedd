// What Nautilus calls: the type that serves its info and menu providers, and the functions that name it.
#include "shell/nautilus/change_listener.h"
#include "shell/nautilus/disk_menu.h"
#include "shell/nautilus/emblems.h"

namespace nautilus {
namespace {

// Made when Nautilus first needs it, and never destroyed.
struct extension {
    worker thread;
    emblems icons{thread};
    disk_menu menu{thread};
    change_listener listener{
        .on_program_changed = [this] { icons.renew_handlers(); },
        .on_changes =
            [this](const std::vector<std::string>& paths) {
                if (!paths.empty()) return icons.refresh(paths);
                menu.update();
                icons.refresh_all();
            },
    };

    extension() { listener.start(); }
};

extension& self() {
    static extension& only = *new extension;
    return only;
}

NautilusOperationResult update_file_info(NautilusInfoProvider* provider, NautilusFileInfo* file,
                                         GClosure* complete, NautilusOperationHandle** handle) {
    return guard(NAUTILUS_OPERATION_FAILED,
                 [&] { return self().icons.update_file_info(provider, file, complete, handle); });
}

void cancel_update(NautilusInfoProvider*, NautilusOperationHandle* handle) {
    self().icons.cancel_update(handle);
}

GList* get_background_items(NautilusMenuProvider* provider, NautilusFileInfo* folder) {
    return guard<GList*>(nullptr, [&] {
        self().menu.provider = provider;
        return self().menu.items_for(folder);
    });
}

GList* get_file_items(NautilusMenuProvider* provider, GList* files) {
    const bool is_single = files && !files->next;
    return is_single ? get_background_items(provider, NAUTILUS_FILE_INFO(files->data)) : nullptr;
}

GType extension_type = 0;

} // namespace
} // namespace nautilus

extern "C" {

[[gnu::visibility("default")]] void nautilus_module_initialize(GTypeModule* module) {
    using namespace nautilus;
    constexpr GTypeInfo type = {.class_size = sizeof(GObjectClass), .instance_size = sizeof(GObject)};
    extension_type = g_type_module_register_type(module, G_TYPE_OBJECT, "NorvekExtension", &type, {});
    const auto fill_info_provider = [](gpointer functions, gpointer) {
        auto& provider = *static_cast<NautilusInfoProviderInterface*>(functions);
        provider.update_file_info = update_file_info;
        provider.cancel_update = cancel_update;
    };
    const auto fill_menu_provider = [](gpointer functions, gpointer) {
        auto& provider = *static_cast<NautilusMenuProviderInterface*>(functions);
        provider.get_file_items = get_file_items;
        provider.get_background_items = get_background_items;
    };
    const GInterfaceInfo info_provider = {.interface_init = fill_info_provider};
    const GInterfaceInfo menu_provider = {.interface_init = fill_menu_provider};
    g_type_module_add_interface(module, extension_type, NAUTILUS_TYPE_INFO_PROVIDER, &info_provider);
    g_type_module_add_interface(module, extension_type, NAUTILUS_TYPE_MENU_PROVIDER, &menu_provider);
}

[[gnu::visibility("default")]] void nautilus_module_list_types(const GType** types, int* count) {
    *types = &nautilus::extension_type;
    *count = 1;
}

[[gnu::visibility("default")]] void nautilus_module_shutdown(void) {}
}
