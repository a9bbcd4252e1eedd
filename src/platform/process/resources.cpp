/*
 * Loads the library of texts that fits the user's language and looks up texts in it through its
 * exported find_text function.
 */
#include "platform/process/resources.h"

#include "platform/process/machine.h"
#include "platform/process/module.h"

namespace platform {
namespace {

// Hong Kong's 0x0C04 has the language bits 4 and is listed, so it gets "zh-TW.dll"; Singapore's
// 0x1004 has them too, but falls through to "zh-CN.dll".
std::string_view users_library() {
    constexpr std::uint16_t language_bits = 0x3FF, chinese = 4; // the other bits name the country
    constexpr std::uint16_t taiwan = 1028, hong_kong = 3076, macao = 5124;
    const std::uint16_t id = language_id();
    if ((id & language_bits) != chinese) return "en-US.dll";
    return id == taiwan || id == hong_kong || id == macao ? "zh-TW.dll" : "zh-CN.dll";
}

} // namespace

unique_handle load_resource_library(std::string_view path) {
    unique_handle named = load_library(path);
    if (!named) return {};
    // Without a backslash, rfind gives npos and npos + 1 is 0, so the folder is empty.
    const std::string folder(path.substr(0, path.rfind('\\') + 1));
    unique_handle translated = load_library(folder + std::string(users_library()));
    return translated ? std::move(translated) : std::move(named);
}

std::u16string load_text(handle library, std::uint32_t id) {
    const auto find_text = find_function<const char16_t*(std::uint32_t)>(library, "find_text");
    const char16_t* const text = find_text ? find_text(id) : nullptr;
    return text ? text : u"";
}

} // namespace platform
