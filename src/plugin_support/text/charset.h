// Converting text of unknown encoding, from URLs, servers and file names.
//
// This system's ANSI code page is UTF-8, so "ANSI" and UTF-8 text are the same.
#pragma once

#include "plugin_support/com/singleton.h"

#include <atomic>
#include <cstdint>
#include <string>

struct ILanguageService;

namespace plugin_support {

// Holds the host's language service while the library is loaded. Detection may run on any thread.
class charset_analyser : public singleton<charset_analyser> {
public:
    // Sets the service. Calls are counted, also with null: the first service is kept until each call has been
    // matched by a release.
    int set_mlang(ILanguageService* service);
    int release();

    // Returns the text's code page, or 0 if it cannot be detected or there is no service.
    std::uint32_t detect_code_page(const std::string& text) const;

private:
    std::atomic<ILanguageService*> service_ = nullptr; // owns one reference, dropped only by `release`
    std::atomic<int> uses_ = 0;
};

std::uint32_t detect_code_page(const std::string& text);

// Converts from the detected encoding. Returns the text unchanged if detection fails or the result exceeds
// 1024 bytes.
std::string to_utf8(const std::string& text);
inline std::string to_ansi(const std::string& text) {
    return to_utf8(text);
}

} // namespace plugin_support
