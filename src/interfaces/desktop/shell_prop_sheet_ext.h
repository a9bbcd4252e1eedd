// The pages that an extension adds to the properties of something in the file manager. The ids are those of
// the shell.
#pragma once

#include "interfaces/com/unknown.h"

#include <functional>
#include <string>

class QWidget;

// What the properties belong to.
struct IDataObject : IUnknown {
    static constexpr guid iid = "{0000010E-0000-0000-C000-000000000046}"_guid;

    // Returns S_OK if it holds files of the file system, and S_FALSE if not.
    virtual HRESULT HasFiles() = 0;
};

struct IShellExtInit : IUnknown {
    static constexpr guid iid = "{000214E8-0000-0000-C000-000000000046}"_guid;

    // Fails if the extension has no pages for this.
    virtual HRESULT Initialize(IDataObject* selection) = 0;
};

// One page. The functions come from the extension's library, which must stay loaded while the record exists.
struct property_page {
    std::u16string title;
    // Creates the widget; called at most once. The widget calls `on_change` when there is something to apply.
    std::function<QWidget*(std::function<void()> on_change)> make_widget;
    std::function<void()> apply;   // only while the widget exists
    std::function<void()> release; // called once, when the widget is gone
};

struct IShellPropSheetExt : IUnknown {
    static constexpr guid iid = "{000214E9-0000-0000-C000-000000000046}"_guid;

    // Takes over a page, or returns false to refuse it. Whoever has the page then releases it.
    using page_receiver = std::function<bool(const property_page& page)>;

    virtual HRESULT AddPages(const page_receiver& add) = 0;
    // Replaces a page of the file manager's own.
    virtual HRESULT ReplacePage(std::uint32_t page, const page_receiver& replace) = 0;
};
