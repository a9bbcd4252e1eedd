#include "shell/program/properties.h"

#include "platform/com/com_object.h"
#include "plugin_support/com/registration.h"
#include "shell/common/locale.h"
#include "shell/common/virtual_disk.h"
#include "shell/program/property_sheet.h"

#include <QApplication>
#include <QIcon>
#include <iostream>

namespace shell {
namespace {

constexpr std::uint32_t window_title = 608;

// The virtual disk, as its handlers see it.
class disk_object final : public platform::com_object<IDataObject> {
    HRESULT HasFiles() override { return S_FALSE; }
};

void add_pages(property_sheet& sheet, const com_ptr<IShellExtInit>& handler) {
    const auto pages = handler.as<IShellPropSheetExt>();
    if (!pages || failed(handler->Initialize(platform::make_object<disk_object>().get()))) return;
    pages->AddPages([&](const property_page& page) { return sheet.add(page), true; });
}

} // namespace

int show_properties(int& argument_count, char** arguments) {
    QApplication application(argument_count, arguments);
    QApplication::setApplicationName("Norvek");
    QApplication::setDesktopFileName("norvek");
    QApplication::setWindowIcon(
        QIcon(QApplication::applicationDirPath() + "/Resources/zh-CN/Images/norvek-48.png"));
    CLocaleModule::Instance().Load(0);
    QTranslator qt_texts;
    load_qt_texts(qt_texts);

    // Their libraries hold the code of the pages, so they must outlive the window.
    std::vector<plugin_support::module_object<IShellExtInit>> handlers;
    property_sheet sheet(LoadLocaleString(window_title));
    for (const std::string& class_id : property_sheet_handlers())
        if (auto found = plugin_support::create_registered_object<IShellExtInit>(class_id)) {
            add_pages(sheet, &*found);
            handlers.push_back(std::move(found));
        }
    if (sheet.is_empty()) {
        std::cerr << "There is no page: the virtual disk or the page's library is not registered."
                  << std::endl;
        return 1;
    }
    sheet.exec();
    return 0;
}

} // namespace shell
