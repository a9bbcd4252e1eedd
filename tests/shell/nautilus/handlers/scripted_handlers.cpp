// A library with two icon handlers that do what a test says.
#include "scripted_handlers.h"

#include "interfaces/desktop/shell_icon_overlay_identifier.h"
#include "platform/com/com_object.h"

#include <algorithm>
#include <mutex>
#include <shared_mutex>

namespace {

std::shared_mutex script_lock; // shared by running calls
handler_script current_script;

template <std::int32_t number>
class handler final : public platform::com_object<IShellIconOverlayIdentifier> {
    HRESULT IsMemberOf(const char16_t* path, std::uint32_t) override {
        const std::shared_lock hold(script_lock);
        return current_script && current_script(number, path) ? S_OK : S_FALSE;
    }
    HRESULT GetOverlayInfo(char16_t* icon_file, std::int32_t, std::int32_t* index,
                           std::uint32_t* flags) override {
        const std::u16string icon = number == 1 ? u"C:\\icons\\one.ico" : u"C:\\icons\\two.ico";
        *std::ranges::copy(icon, icon_file).out = u'\0';
        *index = 0;
        *flags = has_icon_file;
        return S_OK;
    }
    HRESULT GetPriority(std::int32_t* priority) override { return *priority = 0, S_OK; }
};

} // namespace

void set_script(const handler_script& script) {
    const std::lock_guard hold(script_lock);
    current_script = script;
}

std::span<const platform::class_entry> platform::library_classes() {
    static constexpr class_entry classes[] = {
        {"{00000000-0000-0000-0000-000000000001}"_guid, create_object<handler<1>>},
        {"{00000000-0000-0000-0000-000000000002}"_guid, create_object<handler<2>>},
    };
    return classes;
}
