#include "shell/common/locale.h"

#include "platform/process/resources.h"
#include "plugin_support/files/paths.h"

#include <QCoreApplication>
#include <QLibraryInfo>
#include <array>
#include <clocale>

namespace shell {
namespace {

constexpr std::array<const char*, 3> languages{"zh-CN", "zh-TW", "en-US"};

} // namespace

CLocaleModule& CLocaleModule::Instance() {
    static CLocaleModule only;
    return only;
}

bool CLocaleModule::Load(int language) {
    const bool is_known = language >= 0 && language < std::ssize(languages);
    const std::string name = languages[is_known ? language : 0];
    if (is_known) name_ = name;
    library_ =
        platform::load_resource_library(plugin_support::get_module_dir() + "Locales\\" + name + ".dll");
    return static_cast<bool>(library_);
}

void CLocaleModule::Release() {
    library_ = {};
    name_.clear();
}

void load_qt_texts(QTranslator& translator) {
    const QString language = LoadLocaleString(200);
    if (translator.load("qtbase_" + language, QLibraryInfo::path(QLibraryInfo::TranslationsPath)))
        QCoreApplication::installTranslator(&translator);
    // On some desktops the file dialog is GTK's, which follows the process's locale.
    if (language == "en") std::setlocale(LC_MESSAGES, "C");
}

QString LoadLocaleString(std::uint32_t id) {
    return QString::fromStdU16String(platform::load_text(CLocaleModule::Instance().library(), id));
}

QString FormatLocaleString(std::uint32_t id, std::initializer_list<QString> arguments) {
    const QString place = QStringLiteral("%s");
    QString text = LoadLocaleString(id);
    qsizetype position = 0;
    for (const QString& argument : arguments) {
        position = text.indexOf(place, position);
        if (position < 0) break;
        text.replace(position, place.size(), argument);
        position += argument.size();
    }
    return text;
}

} // namespace shell
