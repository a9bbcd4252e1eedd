// Forwards Nautilus's calls to the adapter that the current user has registered.
//
// Nautilus loads extensions from one folder only, for all users, and so for root too. Nothing in it may be,
// or point to, what a user can write; this library is all that lies there.
#include <dlfcn.h>
#include <nautilus-extension.h>
#include <stdlib.h>
#include <sys/stat.h>
#include <unistd.h>

static void (*initialize)(GTypeModule* module);
static void (*list_types)(const GType** types, int* count);
static void (*shutdown_adapter)(void);

// Returns the adapter's path, or null if there is none.
static char* find_adapter(void) {
    char* const link = g_build_filename(g_get_user_data_dir(), "norvek", "nautilus-extension.so", NULL);
    struct stat status;
    // The home folder is another user's if Nautilus was started with sudo.
    const int is_own = lstat(link, &status) == 0 && status.st_uid == geteuid();
    // The libraries beside the adapter are looked for where its path leads, and that must not be the link's.
    char* const file = is_own ? realpath(link, NULL) : NULL;
    g_free(link);
    return file;
}

void nautilus_module_initialize(GTypeModule* module) {
    char* const file = find_adapter();
    if (!file) return;
    void* const adapter = dlopen(file, RTLD_NOW | RTLD_LOCAL | RTLD_NODELETE);
    free(file);
    if (!adapter) {
        g_message("Norvek's icons are missing: %s", dlerror());
        return;
    }
    *(void**)&initialize = dlsym(adapter, "nautilus_module_initialize");
    *(void**)&list_types = dlsym(adapter, "nautilus_module_list_types");
    *(void**)&shutdown_adapter = dlsym(adapter, "nautilus_module_shutdown");
    if (initialize) initialize(module);
}

void nautilus_module_list_types(const GType** types, int* count) {
    *count = 0;
    if (list_types) list_types(types, count);
}

void nautilus_module_shutdown(void) {
    if (shutdown_adapter) shutdown_adapter();
}
