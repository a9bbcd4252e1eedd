#include "shell/overlay/shell_ext.h"

#include "interfaces/desktop/main_window.h"
#include "platform/ipc/window.h"
#include "platform/text/text.h"
#include "platform/threads/clock.h"
#include "platform/threads/wait.h"
#include "plugin_support/files/paths.h"
#include "shell/overlay/trace.h"

#include <algorithm>

namespace olbrisk {
namespace {

constexpr std::uint32_t root_lifetime = 10'000;
constexpr std::uint8_t no_state = 255;

std::u16string to_lower(std::u16string_view text) {
    std::u16string lower(text);
    for (char16_t& c : lower) c = platform::to_lower(c);
    return lower;
}

} // namespace

HRESULT CShellExt::IsMemberOf(const char16_t* path, std::uint32_t attributes) {
    try {
        if (!path) return S_FALSE;
        std::uint8_t state = no_state;
        const exit_reason reason = find_state(path, state);
        const bool is_member = state == static_cast<std::uint8_t>(kind_.state);
        if (is_tracing())
            trace(std::to_string(platform::current_thread_id()) + ' ' + address_of(this) +
                  "IsMemberOf, m_nState: " + std::to_string(kind_.number) + ", nState: " +
                  std::to_string(state) + ", HRESULT hr: " + (is_member ? "S_OK" : "S_FALSE") + ", " +
                  reason + ", Path: " + platform::to_utf8(path) + ", Attrib: " + std::to_string(attributes));
        return is_member ? S_OK : S_FALSE;
    } catch (...) { // the file manager has no use for a reason
        return S_FALSE;
    }
}

CShellExt::exit_reason CShellExt::find_state(std::u16string_view path, std::uint8_t& state) {
    if (!platform::is_window_open(platform::window_name::class_name, main_window_name))
        return "exit_no_halvesta";
    if (!update_root()) return "exit_root_path_failed";
    const std::u16string key = to_lower(path);
    const bool is_below_root =
        key.size() > root_.size() && key.starts_with(root_) && key[root_.size()] == u'\\';
    if (!is_below_root) return "exit_not_bindpath";
    const auto found = engine_.GetStatusFromRemoteCache(path); // another name may differ only in case
    if (!found) return "exit_get_sync_failed";
    state = *found;
    return "exit_normal";
}

// Returns false if the sync folder is not known.
bool CShellExt::update_root() {
    if (platform::tick64() - last_root_fetch_ <= root_lifetime) return true;
    const auto root = engine_.GetRootPath();
    if (!root) return false;
    root_ = to_lower(*root);
    if (root_.ends_with(u'\\')) root_.pop_back(); // a whole drive
    last_root_fetch_ = platform::tick64();
    return true;
}

HRESULT CShellExt::GetOverlayInfo(char16_t* icon_file, std::int32_t length, std::int32_t* index,
                                  std::uint32_t* flags) {
    if (!icon_file || !index || !flags) return E_POINTER;
    return platform::catch_bad_alloc([&] {
        const std::string folder = plugin_support::get_module_dir();
        const std::u16string path = platform::to_utf16(folder + std::string(kind_.icon_file));
        if (folder.empty() || std::cmp_greater_equal(path.size(), length)) return E_FAIL;
        *std::ranges::copy(path, icon_file).out = u'\0';
        *index = 0;
        *flags = has_icon_file;
        if (is_tracing())
            trace(address_of(this) + "Enter GetOverlayInfo, State: " + std::to_string(kind_.number) +
                  ", IconFile: " + platform::to_utf8(path) + ", Index: 0");
        return S_OK;
    });
}

HRESULT CShellExt::GetPriority(std::int32_t* priority) {
    if (!priority) return E_POINTER;
    *priority = 0;
    return platform::catch_bad_alloc([&] {
        if (is_tracing())
            trace(address_of(this) + "Enter GetPriority, State: " + std::to_string(kind_.number) +
                  ", Priority: 0");
    });
}

} // namespace olbrisk
