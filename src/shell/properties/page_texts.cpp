#include "shell/properties/page_texts.h"

#include "platform/debug_text.h"
#include "shell/common/locale.h"

namespace pellory {

void load_page_texts() {
    shell::CLocaleModule& module = shell::CLocaleModule::Instance();
    if (module.library() != platform::handle{}) return;
    const bool is_loaded = module.Load(0);
    platform::write_debug_text(is_loaded ? "SetLanguagePackage successful." : "SetLanguagePackage failed.");
}

QString to_qstring(const page_text& text) {
    const QString translated = shell::LoadLocaleString(text.id);
    return translated.isEmpty() ? QString::fromUtf16(text.built_in) : translated;
}

} // namespace pellory
