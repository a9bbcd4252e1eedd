#pragma once

#include "interfaces/host/language_service.h"
#include "platform/com/com_object.h"

#include <string>

const std::string chinese = "\u4E2D\u6587";
const std::string chinese_gbk = "\xD6\xD0\xCE\xC4";

// A language service that detects one GBK text, and records whether it is alive.
class gbk_service : public platform::com_object<ILanguageService> {
public:
    explicit gbk_service(bool& alive) : alive_(alive) { alive_ = true; }
    ~gbk_service() override { alive_ = false; }

    HRESULT DetectInputCodepage(tagSTRING text, std::uint32_t* code_page) override {
        if (text.view().find(chinese_gbk) == std::string_view::npos) return E_FAIL;
        *code_page = 936;
        return S_OK;
    }

private:
    bool& alive_;
};
