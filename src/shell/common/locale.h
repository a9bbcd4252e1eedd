// The texts that users see, in their language.
#pragma once

#include "platform/handle.h"

#include <QString>
#include <QTranslator>
#include <cstdint>
#include <initializer_list>
#include <string>
#include <string_view>

namespace shell {

// The library of texts that the program has loaded. There is one.
class CLocaleModule {
public:
    static CLocaleModule& Instance();

    // Loads the library for a language: 0 simplified Chinese, 1 traditional Chinese, 2 English. An unknown
    // one loads the first, and leaves the name as it was. The platform serves the user's own language from
    // it. Returns false if the library is missing.
    bool Load(int language);
    void Release();
    const std::string& GetLanguageName() const { return name_; } // "zh-CN"; empty if none is loaded
    platform::handle library() const { return library_.get(); }

private:
    platform::unique_handle library_;
    std::string name_;
};

// Loads the texts of Qt itself, such as those of buttons and of its file dialog, in the language of the
// others.
void load_qt_texts(QTranslator& translator);

// Returns the text, or an empty one if there is none with this id.
QString LoadLocaleString(std::uint32_t id);

// Returns the text with each "%s" replaced by the next argument. Arguments are never searched for "%s".
QString FormatLocaleString(std::uint32_t id, std::initializer_list<QString> arguments);

} // namespace shell
