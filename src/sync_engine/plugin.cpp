#include "platform/com/com_object.h"

// The engine exports no classes yet, so the host cannot load it.
std::span<const platform::class_entry> platform::library_classes() {
    return {};
}
