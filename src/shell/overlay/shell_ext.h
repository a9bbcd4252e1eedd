#pragma once

#include "interfaces/desktop/shell_icon_overlay_identifier.h"
#include "platform/com/com_object.h"
#include "shell/overlay/handler_kind.h"
#include "shell/overlay/remote_cache_client.h"

namespace olbrisk {

// One icon's handler. While the program runs, it asks the sync engine for the state of every file below the
// sync folder.
class CShellExt final : public platform::com_object<IShellIconOverlayIdentifier> {
public:
    explicit CShellExt(const handler_kind& kind) : kind_(kind) {}

    HRESULT IsMemberOf(const char16_t* path, std::uint32_t attributes) override;
    // Fails if the buffer is too small.
    HRESULT GetOverlayInfo(char16_t* icon_file, std::int32_t length, std::int32_t* index,
                           std::uint32_t* flags) override;
    HRESULT GetPriority(std::int32_t* priority) override;

private:
    // How a query ended, with its name in the trace.
    using exit_reason = const char*;
    exit_reason find_state(std::u16string_view path, std::uint8_t& state);
    bool update_root();

    const handler_kind& kind_;
    RemoteCacheClient engine_;
    std::u16string root_;               // in lower case, without a separator at its end
    std::uint64_t last_root_fetch_ = 0; // in ticks
};

} // namespace olbrisk
