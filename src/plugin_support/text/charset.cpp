#include "plugin_support/text/charset.h"

#include "interfaces/host/language_service.h"
#include "platform/text/text.h"
#include "plugin_support/com/string_ex.h"

namespace plugin_support {

int charset_analyser::set_mlang(ILanguageService* service) {
    ILanguageService* none = nullptr;
    if (service && service_.compare_exchange_strong(none, service)) service->AddRef();
    ++uses_;
    return 1;
}

int charset_analyser::release() {
    const int left = --uses_;
    if (left != 0) return left;
    ILanguageService* service = service_.exchange(nullptr);
    return service ? static_cast<int>(service->Release()) : left;
}

std::uint32_t charset_analyser::detect_code_page(const std::string& text) const {
    ILanguageService* service = service_;
    std::uint32_t code_page = 0;
    return service && succeeded(service->DetectInputCodepage(STRING_EX(text), &code_page)) ? code_page : 0;
}

std::uint32_t detect_code_page(const std::string& text) {
    return charset_analyser::instance().detect_code_page(text);
}

std::string to_utf8(const std::string& text) {
    constexpr std::size_t longest = 1024;
    const std::uint32_t code_page = detect_code_page(text);
    if (code_page == 0 || code_page == platform::utf8_code_page) return text;
    const auto wide = platform::from_code_page(code_page, text);
    if (!wide) return text;
    std::string converted = platform::to_utf8(*wide);
    return converted.size() <= longest ? converted : text;
}

} // namespace plugin_support
