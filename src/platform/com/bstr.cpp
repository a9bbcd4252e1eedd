#include "platform/com/bstr.h"

#include <cstdint>
#include <cstdlib>
#include <cstring>

namespace platform {
namespace {

using byte_count = std::uint32_t;

} // namespace

bstr make_bstr(std::u16string_view text) {
    const std::size_t bytes = text.size() * sizeof(char16_t);
    if (bytes > INT32_MAX) return nullptr;
    auto* const block = static_cast<char*>(std::malloc(sizeof(byte_count) + bytes + sizeof(char16_t)));
    if (!block) return nullptr;
    const auto length = static_cast<byte_count>(bytes);
    std::memcpy(block, &length, sizeof length);
    const auto made = reinterpret_cast<bstr>(block + sizeof length);
    text.copy(made, text.size());
    made[text.size()] = u'\0';
    return made;
}

void free_bstr(bstr text) {
    if (text) std::free(reinterpret_cast<char*>(text) - sizeof(byte_count));
}

std::u16string_view view(const char16_t* text) {
    if (!text) return {};
    byte_count length;
    std::memcpy(&length, reinterpret_cast<const char*>(text) - sizeof length, sizeof length);
    return {text, length / sizeof(char16_t)};
}

} // namespace platform
