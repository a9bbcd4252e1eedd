// Preloaded into Nautilus, prints the time from its first request for emblems until it has NORVEK_EMBLEMS of
// them.
#define _GNU_SOURCE
#include <dlfcn.h>
#include <nautilus-extension.h>
#include <stdio.h>
#include <stdlib.h>

// Microseconds on the monotonic clock; 0 means that no file has been asked about yet.
static gint64 start;
static int count;

__attribute__((visibility("default"))) NautilusOperationResult
nautilus_info_provider_update_file_info(NautilusInfoProvider* provider, NautilusFileInfo* file,
                                        GClosure* complete, NautilusOperationHandle** handle) {
    static __typeof__(&nautilus_info_provider_update_file_info) next;
    // RTLD_NEXT skips this library, so the lookup finds the definition that this one hides.
    if (!next) *(void**)&next = dlsym(RTLD_NEXT, "nautilus_info_provider_update_file_info");
    if (start == 0) start = g_get_monotonic_time();
    return next(provider, file, complete, handle);
}

__attribute__((visibility("default"))) void nautilus_file_info_add_emblem(NautilusFileInfo* file,
                                                                          const char* name) {
    static __typeof__(&nautilus_file_info_add_emblem) next;
    if (!next) *(void**)&next = dlsym(RTLD_NEXT, "nautilus_file_info_add_emblem");
    next(file, name);
    // Counts a file once, however many emblems it gets; the address of count serves only as a
    // value that isn't null.
    if (g_object_get_data(G_OBJECT(file), "counted")) return;
    g_object_set_data(G_OBJECT(file), "counted", &count);
    // Equality lets the line appear once: with NORVEK_EMBLEMS=3, the third file prints it and the
    // fourth doesn't.
    if (++count != atoi(getenv("NORVEK_EMBLEMS"))) return;
    printf("emblems %.1f\n", (double)(g_get_monotonic_time() - start) / 1000);
    fflush(stdout);
}
