#include "platform/com/com_object.h"

// None so far, so that the host cannot load the engine yet.
std::span<const platform::class_entry> platform::library_classes() {
    return {};
}
