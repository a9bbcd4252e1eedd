/*
 * Registers Pellory.dll through its own exported functions, follows the registry entries back to a
 * working page, and undoes the registration. Both directions are also run when there is nothing to
 * change: removing before anything is registered, and registering twice.
 */
#include "interfaces/com/plugin_exports.h"
#include "interfaces/desktop/shell_prop_sheet_ext.h"
#include "platform/settings/registry.h"
#include "plugin_support/com/module.h"

#include <gtest/gtest.h>

namespace {

platform::registry_key key(std::string_view path) {
    return {platform::registry_root::classes_root, path};
}

TEST(registration, leads_to_the_library_until_it_is_undone) {
    const std::string id = "{4FD2B970-39AA-4F42-9752-BEA582663920}", name = "NorvekShellProp Class";
    const auto server = key("CLSID\\" + id + "\\InprocServer32"),
               list = key("VIRFOLDER\\shellex\\PropertySheetHandlers");
    const platform::unique_handle library = platform::load_library("Pellory.dll");
    // One type serves both functions, as each takes no arguments and returns an HRESULT.
    const auto call = [&](const char* function) {
        return platform::find_function<decltype(DllRegisterServer)>(library.get(), function)();
    };
    EXPECT_EQ(call("DllUnregisterServer"), S_OK); // nothing is there
    for (int i = 0; i < 2; ++i) EXPECT_EQ(call("DllRegisterServer"), S_OK);
    EXPECT_EQ(list.read_text(name), id);
    EXPECT_EQ(key("Pellory.NorvekShellProp\\CLSID").read_text(""), id);
    EXPECT_EQ(key("Pellory.NorvekShellProp\\CurVer").read_text(""), "Pellory.NorvekShellProp.1");
    {
        // Loads the library from the path in the registry, not from the handle above, so a wrong
        // entry is noticed. The block releases the page before the registration is removed.
        const plugin_support::module_object<IShellExtInit> page(
            server.read_text("").value_or(""), "{4FD2B970-39AA-4F42-9752-BEA582663920}"_guid);
        EXPECT_TRUE(page);
    }
    EXPECT_EQ(call("DllUnregisterServer"), S_OK);
    EXPECT_FALSE(key("CLSID\\" + id).exists());
    EXPECT_FALSE(key("Pellory.NorvekShellProp.1").exists());
    // The list is shared with other handlers, so only this page's value may disappear from it.
    EXPECT_TRUE(list.exists());
    EXPECT_EQ(list.read_text(name), std::nullopt);
}

} // namespace
