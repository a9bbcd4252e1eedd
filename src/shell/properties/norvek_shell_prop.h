#pragma once

#include "interfaces/desktop/shell_prop_sheet_ext.h"
#include "platform/com/com_object.h"

namespace pellory {

class disk_page;

// Adds one page to the properties of the virtual disk. Everything happens on the GUI thread.
class CNorvekShellProp final : public platform::com_object<IShellExtInit, IShellPropSheetExt> {
public:
    static constexpr guid class_id = "{4FD2B970-39AA-4F42-9752-BEA582663920}"_guid;

    CNorvekShellProp();

    HRESULT Initialize(IDataObject* selection) override; // fails for ordinary files
    HRESULT AddPages(const page_receiver& add) override;
    HRESULT ReplacePage(std::uint32_t, const page_receiver&) override { return E_NOTIMPL; }

private:
    disk_page* page_ = nullptr; // belongs to the window
};

} // namespace pellory
