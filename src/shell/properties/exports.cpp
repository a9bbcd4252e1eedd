// What the library exports.
#include "interfaces/com/plugin_exports.h"
#include "shell/properties/norvek_shell_prop.h"
#include "shell/properties/registration.h"

HRESULT DllGetClassObject(const guid& class_id, const guid& id, void** out) {
    using pellory::CNorvekShellProp;
    static constexpr platform::class_entry classes[] = {
        {CNorvekShellProp::class_id, platform::create_object<CNorvekShellProp>}};
    return platform::get_class_object(classes, class_id, id, out);
}

HRESULT DllCanUnloadNow() {
    return platform::can_unload_now();
}

HRESULT DllRegisterServer() {
    return platform::catch_bad_alloc([] { return pellory::register_page() ? S_OK : E_FAIL; });
}

HRESULT DllUnregisterServer() {
    return platform::catch_bad_alloc([] { return pellory::unregister_page() ? S_OK : E_FAIL; });
}
