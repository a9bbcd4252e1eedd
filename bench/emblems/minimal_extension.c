// The least that an extension of Nautilus can do which asks another process about each file: one message
// there and back on a thread of its own, and then the emblem.
#include <nautilus-extension.h>
#include <stdlib.h>
#include <string.h>
#include <sys/socket.h>
#include <sys/un.h>
#include <unistd.h>

// Lives from update_file_info to answer, and holds a reference to the file and to the closure for
// that time. Its address also serves as the operation's handle.
typedef struct {
    NautilusInfoProvider* provider;
    NautilusFileInfo* file;
    GClosure* complete;
} request;

static GAsyncQueue* requests;
static GType type;

// Runs in the main loop, once for each request. The handle passed on is the pointer that
// update_file_info gave out, and the references are dropped only after the calls that use them.
static gboolean answer(gpointer data) {
    request* const asked = data;
    nautilus_file_info_add_emblem(asked->file, "norvek-synced");
    nautilus_info_provider_update_complete_invoke(
        asked->complete, asked->provider, (NautilusOperationHandle*)asked, NAUTILUS_OPERATION_COMPLETE);
    g_object_unref(asked->file);
    g_closure_unref(asked->complete);
    g_free(asked);
    return G_SOURCE_REMOVE;
}

// Serves one request at a time, and opens a connection for each because the echo server closes it
// after one answer.
static gpointer work(gpointer unused) {
    struct sockaddr_un address = {.sun_family = AF_UNIX};
    strcpy(address.sun_path, getenv("ECHO_SOCKET"));
    for (;;) {
        request* const asked = g_async_queue_pop(requests);
        char message[16];
        const int server = socket(AF_UNIX, SOCK_SEQPACKET, 0);
        // Messages keep their bounds on a SOCK_SEQPACKET socket, so one recv gets the whole "yes",
        // which is 3 bytes; any other length ends the process.
        if (connect(server, (struct sockaddr*)&address, sizeof address) != 0 ||
            send(server, "state?", 6, 0) != 6 || recv(server, message, sizeof message, 0) != 3)
            abort();
        close(server);
        // Moves the answer to the main loop, at a higher priority than idle sources have by
        // default.
        g_idle_add_full(G_PRIORITY_DEFAULT, answer, asked, NULL);
    }
    return unused;
}

static NautilusOperationResult update_file_info(NautilusInfoProvider* provider, NautilusFileInfo* file,
                                                GClosure* complete, NautilusOperationHandle** handle) {
    request* const asked = g_new(request, 1);
    *asked = (request){provider, g_object_ref(file), g_closure_ref(complete)};
    *handle = (NautilusOperationHandle*)asked;
    g_async_queue_push(requests, asked);
    return NAUTILUS_OPERATION_IN_PROGRESS;
}

static void cancel_update(NautilusInfoProvider* provider, NautilusOperationHandle* handle) {
    (void)provider, (void)handle; // the benchmark closes no folder
}

// GObject has already filled in g_iface, so it is copied back; the assignment would clear it
// otherwise.
static void fill(gpointer functions, gpointer unused) {
    (void)unused;
    *(NautilusInfoProviderInterface*)functions =
        (NautilusInfoProviderInterface){.g_iface = *(GTypeInterface*)functions,
                                        .update_file_info = update_file_info,
                                        .cancel_update = cancel_update};
}

__attribute__((visibility("default"))) void nautilus_module_initialize(GTypeModule* module) {
    const GTypeInfo info = {.class_size = sizeof(GObjectClass), .instance_size = sizeof(GObject)};
    const GInterfaceInfo provider = {.interface_init = fill};
    type = g_type_module_register_type(module, G_TYPE_OBJECT, "MinimalExtension", &info, 0);
    g_type_module_add_interface(module, type, NAUTILUS_TYPE_INFO_PROVIDER, &provider);
    // The queue must exist before the thread starts, since work pops from it at once.
    requests = g_async_queue_new();
    g_thread_new("worker", work, NULL);
}

__attribute__((visibility("default"))) void nautilus_module_list_types(const GType** types, int* count) {
    *types = &type;
    *count = 1;
}

__attribute__((visibility("default"))) void nautilus_module_shutdown(void) {}
