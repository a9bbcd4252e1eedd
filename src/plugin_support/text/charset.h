// Texts in unknown encodings: from URLs, servers and file names.
//
// The ANSI code page of this system is UTF-8, so that "ANSI" and UTF-8 texts are the same.
#pragma once

#include "plugin_support/com/singleton.h"

#include <atomic>
#include <cstdint>
#include <string>

struct ILanguageService;

namespace plugin_support {

// Holds the host's language service while the library is loaded. Texts may be looked at on any thread.
class charset_analyser : public singleton<charset_analyser> {
public:
    // Counted: the first service is kept until as many releases have come. A null service counts too.
    int set_mlang(ILanguageService* service);
    int release();

    // 0 when there is no telling, or no service.
    std::uint32_t detect_code_page(const std::string& text) const;

private:
    std::atomic<ILanguageService*> service_ = nullptr; // one reference, given up by `release` only
    std::atomic<int> uses_ = 0;
};

std::uint32_t detect_code_page(const std::string& text);

// From the encoding that the text seems to have. It comes back unchanged when that cannot be told, or when
// the result exceeds 1024 bytes.
std::string to_utf8(const std::string& text);
inline std::string to_ansi(const std::string& text) {
    return to_utf8(text);
}
inline std::string to_utf8_2(const std::string& text) {
    return to_utf8(text);
}
inline std::string to_ansi_2(const std::string& text) {
    return to_ansi(text);
}
inline void utf8_to_ansi_inplace(std::string&) {}

} // namespace plugin_support
