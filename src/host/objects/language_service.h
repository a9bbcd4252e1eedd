#pragma once

#include "interfaces/host/language_service.h"
#include "platform/com/com_object.h"
#include "platform/text/text.h"

namespace pindrel {

class CLanguageService final : public platform::com_object<ILanguageService> {
public:
    HRESULT DetectInputCodepage(tagSTRING text, std::uint32_t* code_page) override {
        const std::uint32_t detected = platform::detect_code_page(text.view());
        if (detected == 0) return E_FAIL;
        *code_page = detected;
        return S_OK;
    }
};

} // namespace pindrel
