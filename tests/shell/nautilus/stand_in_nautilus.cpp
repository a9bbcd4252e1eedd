#include "stand_in_nautilus.h"

#include <utility>

namespace {

// The module that stands for a loaded library.
GTypeModule* create_module() {
    const auto fill_class = [](gpointer type, gpointer) {
        auto& functions = *static_cast<GTypeModuleClass*>(type);
        functions.load = [](GTypeModule*) -> gboolean { return TRUE; };
        functions.unload = [](GTypeModule*) {};
    };
    constexpr auto size = [](std::size_t bytes) { return static_cast<guint>(bytes); };
    static const GType type =
        g_type_register_static_simple(G_TYPE_TYPE_MODULE, "StandInModule", size(sizeof(GTypeModuleClass)),
                                      fill_class, size(sizeof(GTypeModule)), nullptr, G_TYPE_FLAG_NONE);
    auto* const module = static_cast<GTypeModule*>(g_object_new(type, nullptr));
    g_type_module_use(module);
    return module;
}

template <class Function>
Function* find(void* library, const char* name) {
    if (void* const found = dlsym(library, name)) return reinterpret_cast<Function*>(found);
    throw std::runtime_error(name);
}

} // namespace

loaded_extension::loaded_extension(const std::string& library) {
    void* const loaded = dlopen(library.c_str(), RTLD_LAZY | RTLD_LOCAL);
    if (!loaded) throw std::runtime_error(dlerror());
    const GType* types = nullptr;
    int count = 0;
    find<decltype(nautilus_module_initialize)>(loaded, "nautilus_module_initialize")(create_module());
    find<decltype(nautilus_module_list_types)>(loaded, "nautilus_module_list_types")(&types, &count);
    find<decltype(nautilus_module_shutdown)>(loaded, "nautilus_module_shutdown");
    if (count > 0) object_ = static_cast<GObject*>(g_object_new(types[0], nullptr));
}

// The functions of NautilusFileInfo that extensions call.
struct file_functions {
    static shown_file& self(gpointer info) {
        return *static_cast<shown_file*>(g_object_get_data(G_OBJECT(info), "file"));
    }

    static GFile* get_location(NautilusFileInfo* info) {
        return static_cast<GFile*>(g_object_ref(self(info).location_));
    }
    static void add_emblem(NautilusFileInfo* info, const char* name) {
        self(info).next_emblems_.emplace_back(name);
    }
    static void invalidate(NautilusFileInfo* info) {
        // During a request it is lost: the file counts as complete when that ends.
        if (!self(info).is_asking_ && !self(info).is_closed_) self(info).ask();
    }

    static GType type() {
        const auto fill = [](gpointer functions, gpointer) {
            auto& file = *static_cast<NautilusFileInfoInterface*>(functions);
            file.is_gone = [](NautilusFileInfo*) -> gboolean { return FALSE; };
            file.get_location = get_location;
            file.add_emblem = add_emblem;
            file.invalidate_extension_info = invalidate;
        };
        static const GType type = [&] {
            const GType made =
                g_type_register_static_simple(G_TYPE_OBJECT, "StandInFile", sizeof(GObjectClass), nullptr,
                                              sizeof(GObject), nullptr, G_TYPE_FLAG_NONE);
            const GInterfaceInfo info = {.interface_init = fill};
            g_type_add_interface_static(made, NAUTILUS_TYPE_FILE_INFO, &info);
            return made;
        }();
        return type;
    }
};

shown_file::shown_file(const loaded_extension& extension, const std::string& location)
    : provider_(NAUTILUS_INFO_PROVIDER(extension.object())),
      location_(g_file_new_for_commandline_arg(location.c_str())),
      info_(static_cast<NautilusFileInfo*>(g_object_new(file_functions::type(), nullptr))) {
    g_object_set_data(G_OBJECT(info_), "file", this);
    ask();
}

shown_file::~shown_file() {
    close();
    g_object_unref(info_);
    g_object_unref(location_);
}

void shown_file::ask() {
    const auto on_complete =
        +[](NautilusInfoProvider*, NautilusOperationHandle* handle, NautilusOperationResult, gpointer self) {
            // Nautilus takes the answer in when it is idle.
            const auto on_idle = [](gpointer self) -> gboolean {
                static_cast<shown_file*>(self)->finish();
                return G_SOURCE_REMOVE;
            };
            auto& file = *static_cast<shown_file*>(self);
            if (handle != std::exchange(file.handle_, nullptr))
                throw std::logic_error("not the file's request");
            file.idle_ = g_idle_add(on_idle, self);
        };
    GClosure* const complete = g_cclosure_new(G_CALLBACK(on_complete), this, nullptr);
    g_closure_set_marshal(complete, g_cclosure_marshal_generic);
    is_asking_ = true;
    if (nautilus_info_provider_update_file_info(provider_, info_, complete, &handle_) !=
        NAUTILUS_OPERATION_IN_PROGRESS)
        finish();
    g_closure_unref(complete);
}

void shown_file::close() {
    is_closed_ = true;
    if (idle_) g_source_remove(std::exchange(idle_, 0));
    if (handle_) nautilus_info_provider_cancel_update(provider_, std::exchange(handle_, nullptr));
}

void shown_file::finish() {
    idle_ = 0;
    is_asking_ = false;
    emblems = std::exchange(next_emblems_, {});
    ++answers;
}
