/*
 * Loads Olbrisk.dll and obtains its overlay handlers the COM way: the exported DllGetClassObject
 * gives a class factory, the factory makes the handler, and the handler's IsMemberOf decides
 * whether a path gets its icon. The helpers below turn that answer into a bool, asked once or
 * repeatedly. Handlers run code of the loaded library, so an overlay_library has to outlive what
 * it made.
 */
#pragma once

#include "interfaces/com/com_ptr.h"
#include "interfaces/com/plugin_exports.h"
#include "interfaces/desktop/main_window.h"
#include "interfaces/desktop/shell_icon_overlay_identifier.h"
#include "platform/ipc/window.h"
#include "platform/process/module.h"
#include "platform/text/text.h"

#include <gmock/gmock.h>

namespace olbrisk {

inline constexpr guid synced_handler = "{99588D16-5EF4-4919-ABC7-E068A0E1B13E}"_guid;
inline constexpr guid syncing_handler = "{38D93EC7-CD91-4361-A526-7DC1991AED70}"_guid;
inline constexpr guid error_handler = "{51736E0D-5C5B-4d93-AD65-1D3C766176BB}"_guid;

// The library as the file manager uses it.
class overlay_library {
public:
    // The caller has to name the exact signature, since the lookup by name cannot check it.
    template <class Function>
    Function* find(const char* name) const {
        return platform::find_function<Function>(library_.get(), name);
    }

    com_ptr<IClassFactory> make_factory(const guid& handler) const {
        com_ptr<IClassFactory> factory;
        // ASSERT_EQ cannot be used in a function that returns a value, so a failure here is
        // recorded and the test goes on.
        EXPECT_EQ(find<decltype(DllGetClassObject)>("DllGetClassObject")(handler, IClassFactory::iid,
                                                                         factory.out_void()),
                  S_OK);
        return factory;
    }
    com_ptr<IShellIconOverlayIdentifier> make_handler(const guid& handler) const {
        com_ptr<IShellIconOverlayIdentifier> made;
        EXPECT_EQ(
            make_factory(handler)->CreateInstance(nullptr, IShellIconOverlayIdentifier::iid, made.out_void()),
            S_OK);
        return made;
    }

private:
    const platform::unique_handle library_ = platform::load_library("Olbrisk.dll");
};

inline bool claims(const com_ptr<IShellIconOverlayIdentifier>& handler, const std::string& path) {
    const HRESULT result = handler->IsMemberOf(platform::to_utf16(path).c_str(), 0);
    // Both results are regular answers. Any other code is recorded as a failure and then counts as
    // no claim.
    EXPECT_TRUE(result == S_OK || result == S_FALSE) << result;
    return result == S_OK;
}

// Asks again if the handler does not claim the path: on a busy machine the engine may have answered too late.
inline bool claims_at_last(const com_ptr<IShellIconOverlayIdentifier>& handler, const std::string& path) {
    // Counts refusals, so the handler is asked at most 20 times, the first time included, with no
    // pause in between.
    int tries = 0;
    while (!claims(handler, path))
        if (++tries == 20) return false;
    return true;
}

// What shows the handlers that the program runs.
inline platform::unique_handle open_main_window() {
    return platform::create_window(main_window_name, main_window_name,
                                   [](const platform::window_message&) {});
}

} // namespace olbrisk
