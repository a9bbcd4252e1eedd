#include "counter.h"

std::span<const platform::class_entry> platform::library_classes() {
    static constexpr class_entry classes[] = {{counter_class, create_object<counter>}};
    return classes;
}

// It has default visibility, and is still not exported.
[[gnu::visibility("default")]] int not_named_in_exports = 0;
