#include "shell/overlay/trace.h"

#include "platform/debug_text.h"

#include <charconv>
#include <cstdint>
#include <cstdlib>
#include <iterator>

namespace olbrisk {

bool is_tracing() {
    static const bool is_wanted = [] {
        const bool is_set = std::getenv("NORVEK_TRACE") != nullptr;
        if (is_set) platform::write_debug_text("olbrisk- dllmain called"); // once, at the first use
        return is_set;
    }();
    return is_wanted;
}

void trace(std::string_view text) {
    if (is_tracing()) platform::write_debug_text("olbrisk- " + std::string(text));
}

std::string address_of(const void* object) {
    char digits[2 * sizeof object];
    const auto [end, fault] =
        std::to_chars(digits, std::end(digits), reinterpret_cast<std::uintptr_t>(object), 16);
    return '[' + std::string(digits, end) + "] ";
}

} // namespace olbrisk
