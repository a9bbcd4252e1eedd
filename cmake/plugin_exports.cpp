// Compiled into each plug-in by norvek_plugin.
#include "interfaces/com/plugin_exports.h"
#include "platform/com/com_object.h"

HRESULT DllGetClassObject(const guid& class_id, const guid& id, void** out) {
    return platform::get_class_object(platform::library_classes(), class_id, id, out);
}

HRESULT DllCanUnloadNow() {
    return platform::can_unload_now();
}

HRESULT DllRegisterServer() {
    return S_OK;
}

HRESULT DllUnregisterServer() {
    return S_OK;
}
