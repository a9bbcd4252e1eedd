#include "shell/nautilus/change_listener.h"

#include "interfaces/desktop/shell_names.h"
#include "shell/nautilus/gobject.h"

namespace nautilus {
namespace {

change_listener& self_of(gpointer self) {
    return *static_cast<change_listener*>(self);
}

std::vector<std::string> read_paths(GVariant* arguments) {
    GVariantIter* list;
    g_variant_get(arguments, "(as)", &list);
    std::vector<std::string> paths;
    for (const char* path; g_variant_iter_next(list, "&s", &path);) paths.emplace_back(path);
    g_variant_iter_free(list);
    return paths;
}

void on_signal(GDBusConnection*, const char*, const char*, const char*, const char*, GVariant* arguments,
               gpointer self) {
    // Any program can send it.
    if (!g_variant_is_of_type(arguments, G_VARIANT_TYPE("(as)"))) return;
    guard([&] { self_of(self).on_changes(read_paths(arguments)); });
}

void on_owner(GDBusConnection*, const char*, gpointer self) {
    guard(self_of(self).on_program_changed);
}

void on_bus(GObject*, GAsyncResult* result, gpointer self) {
    GDBusConnection* const bus = g_bus_get_finish(result, nullptr); // it lives as long as the process
    if (!bus) return;
    // Not only from the name's owner: the page tells from its own process that the virtual disk has gone.
    g_dbus_connection_signal_subscribe(bus, nullptr, shell_bus_name, "Changed", nullptr, nullptr,
                                       G_DBUS_SIGNAL_FLAGS_NONE, on_signal, self, nullptr);
    const auto on_new_owner = [](GDBusConnection* bus, const char* name, const char*, gpointer self) {
        on_owner(bus, name, self);
    };
    g_bus_watch_name_on_connection(bus, shell_bus_name, G_BUS_NAME_WATCHER_FLAGS_NONE, on_new_owner, on_owner,
                                   self, nullptr);
}

} // namespace

void change_listener::start() {
    g_bus_get(G_BUS_TYPE_SESSION, nullptr, on_bus, this);
}

} // namespace nautilus
