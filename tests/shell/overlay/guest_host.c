// guest_host PATH LIBRARY...
//
// Loads libraries as a program that knows nothing of them, asks the icon handlers of those that have any for
// the state of a path, and prints what the libraries have changed in its process. Then it prints "claimed" or
// "not claimed". Without C++ of its own, all that it maps comes with the libraries.
#define _GNU_SOURCE
#include <dlfcn.h>
#include <fcntl.h>
#include <locale.h>
#include <signal.h>
#include <stdint.h>
#include <stdio.h>
#include <stdlib.h>
#include <string.h>
#include <sys/resource.h>
#include <sys/stat.h>
#include <uchar.h>
#include <unistd.h>

extern char** environ;

// What a guest must leave alone.
struct process_state {
    struct rlimit limits[RLIM_NLIMITS];
    void (*handlers[NSIG])(int);
    sigset_t mask;
    mode_t umask;
    char folder[4096];
    char locale[4096];
    char environment[65536];
};

static void record(struct process_state* state) {
    memset(state, 0, sizeof *state);
    for (int i = 0; i < RLIM_NLIMITS; ++i) getrlimit(i, &state->limits[i]);
    for (int i = 1; i < NSIG; ++i) {
        struct sigaction action;
        if (sigaction(i, NULL, &action) == 0) state->handlers[i] = action.sa_handler;
    }
    sigprocmask(SIG_SETMASK, NULL, &state->mask);
    umask(state->umask = umask(0));
    if (!getcwd(state->folder, sizeof state->folder)) abort();
    strcpy(state->locale, setlocale(LC_ALL, NULL));
    size_t size = 0;
    for (char** variable = environ; *variable && size < sizeof state->environment; ++variable)
        size +=
            (size_t)snprintf(state->environment + size, sizeof state->environment - size, "%s\n", *variable);
}

static void compare(const struct process_state* before, const struct process_state* after) {
#define CHECK(part)                                                                                          \
    if (memcmp(&before->part, &after->part, sizeof before->part) != 0) puts("changed: " #part)
    CHECK(limits);
    CHECK(handlers);
    CHECK(mask);
    CHECK(umask);
    CHECK(folder);
    CHECK(locale);
    CHECK(environment);
}

static void find_inherited_descriptors(void) {
    for (int i = 3; i < 1024; ++i) {
        const int flags = fcntl(i, F_GETFD);
        if (flags >= 0 && !(flags & FD_CLOEXEC)) printf("inherited by other programs: descriptor %d\n", i);
    }
}

static void find_forbidden_libraries(void) {
    static const char* const forbidden[] = {"Yemmet", "libQt", "libcurl", "libssl", "libcrypto"};
    FILE* const maps = fopen("/proc/self/maps", "r");
    char line[8192];
    while (fgets(line, sizeof line, maps))
        for (size_t i = 0; i < sizeof forbidden / sizeof *forbidden; ++i)
            if (strstr(line, forbidden[i])) printf("mapped: %s", line);
    fclose(maps);
}

// The interfaces' functions, in slot order.
struct guid {
    uint32_t data1;
    uint16_t data2, data3;
    uint8_t data4[8];
};
struct object {
    const struct functions* call;
};
struct functions {
    int32_t (*QueryInterface)(struct object*, const struct guid*, struct object**);
    uint32_t (*AddRef)(struct object*);
    uint32_t (*Release)(struct object*);
    union {
        int32_t (*CreateInstance)(struct object*, struct object*, const struct guid*, struct object**);
        int32_t (*IsMemberOf)(struct object*, const char16_t*, uint32_t);
    };
};
typedef int32_t get_class_object(const struct guid*, const struct guid*, struct object**);

static const struct guid factory_id = {1, 0, 0, {0xC0, 0, 0, 0, 0, 0, 0, 0x46}};
static const struct guid handler_id = {
    0x0C6C4200, 0xC589, 0x11D0, {0x99, 0x9A, 0, 0xC0, 0x4F, 0xD6, 0x55, 0xE1}};
static const struct guid synced_class = {
    0x99588D16, 0x5EF4, 0x4919, {0xAB, 0xC7, 0xE0, 0x68, 0xA0, 0xE1, 0xB1, 0x3E}};

static int is_claimed(get_class_object* get_class, const char16_t* path) {
    struct object *factory, *handler;
    if (get_class(&synced_class, &factory_id, &factory) != 0) return 0;
    const int32_t result = factory->call->CreateInstance(factory, NULL, &handler_id, &handler);
    factory->call->Release(factory);
    if (result != 0) return 0;
    int claimed = 0;
    for (int i = 0; i < 20 && !claimed; ++i) // the engine may answer too late
        claimed = handler->call->IsMemberOf(handler, path, 0) == 0;
    handler->call->Release(handler);
    return claimed;
}

int main(int count, char** arguments) {
    static struct process_state before, after;
    static char16_t path[4096];
    if (count < 3) return 2;
    for (size_t i = 0; arguments[1][i]; ++i) path[i] = (char16_t)arguments[1][i]; // ASCII
    for (int i = 3; i < 1024; ++i) close(i); // what our parent has left open
    const struct rlimit few = {256, 1024};
    setrlimit(RLIMIT_NOFILE, &few); // so that raising it would show
    record(&before);
    int claimed = 0;
    for (int i = 2; i < count; ++i) {
        void* const library = dlopen(arguments[i], RTLD_NOW | RTLD_LOCAL);
        if (!library) {
            puts(dlerror());
            continue;
        }
        get_class_object* const get_class = (get_class_object*)dlsym(library, "DllGetClassObject");
        claimed |= get_class && is_claimed(get_class, path);
        dlclose(library);
    }
    record(&after);
    compare(&before, &after);
    find_inherited_descriptors();
    find_forbidden_libraries();
    puts(claimed ? "claimed" : "not claimed");
    return 0;
}
