// What the library exports.
#include "interfaces/com/plugin_exports.h"
#include "shell/overlay/registration.h"
#include "shell/overlay/shell_ext.h"
#include "shell/overlay/trace.h"

namespace olbrisk {
namespace {

// Creates the handlers of one kind.
class CShellExtClassFactory final : public platform::com_object<IClassFactory> {
public:
    explicit CShellExtClassFactory(const handler_kind& kind) : kind_(kind) {}

    HRESULT CreateInstance(IUnknown* outer, const guid& id, void** out) override {
        if (!out) return E_POINTER;
        *out = nullptr;
        if (outer) return CLASS_E_NOAGGREGATION;
        return platform::catch_bad_alloc(
            [&] { return platform::make_object<CShellExt>(kind_)->QueryInterface(id, out); });
    }
    HRESULT LockServer(std::int32_t) override { return E_NOTIMPL; }

private:
    const handler_kind& kind_;
};

} // namespace
} // namespace olbrisk

HRESULT DllGetClassObject(const guid& class_id, const guid& id, void** out) {
    return platform::catch_bad_alloc([&] {
        olbrisk::trace("DllGetClassObject called");
        if (!out) return E_POINTER;
        *out = nullptr;
        for (const olbrisk::handler_kind& kind : olbrisk::handler_kinds)
            if (kind.id() == class_id)
                return platform::make_object<olbrisk::CShellExtClassFactory>(kind)->QueryInterface(id, out);
        return CLASS_E_CLASSNOTAVAILABLE;
    });
}

HRESULT DllCanUnloadNow() {
    return platform::can_unload_now();
}

HRESULT DllRegisterServer() {
    return platform::catch_bad_alloc([] { return olbrisk::register_handlers() ? S_OK : E_FAIL; });
}

HRESULT DllUnregisterServer() {
    return platform::catch_bad_alloc([] { return olbrisk::unregister_handlers() ? S_OK : E_FAIL; });
}

// Registers the library or undoes that. The command line may name a user, but everything belongs to this one.
extern "C" [[gnu::visibility("default")]] HRESULT DllInstall(std::int32_t install, const char16_t*) {
    if (!install) return DllUnregisterServer();
    const HRESULT result = DllRegisterServer();
    if (failed(result)) DllUnregisterServer();
    return result;
}
