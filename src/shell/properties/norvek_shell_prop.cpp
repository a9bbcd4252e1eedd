#include "shell/properties/norvek_shell_prop.h"

#include "shell/properties/disk_page.h"
#include "shell/properties/page_texts.h"

namespace pellory {

CNorvekShellProp::CNorvekShellProp() {
    load_page_texts();
}

HRESULT CNorvekShellProp::Initialize(IDataObject* selection) {
    return selection && selection->HasFiles() == S_OK ? E_FAIL : S_OK;
}

HRESULT CNorvekShellProp::AddPages(const page_receiver& add) {
    return platform::catch_bad_alloc([&] {
        const property_page page{
            .title = to_qstring(texts::title).toStdU16String(),
            .make_widget = [this](auto on_change) { return page_ = new disk_page(std::move(on_change)); },
            .apply = [this] { page_->apply(); },
            .release = [this] { Release(); },
        };
        AddRef(); // for the page
        if (!add(page)) Release();
    });
}

} // namespace pellory
