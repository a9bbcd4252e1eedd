// What the host library hands out.
#include "platform/com_object.h"

std::span<const platform::class_entry> platform::library_classes() {
    return {};
}
