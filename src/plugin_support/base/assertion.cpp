#include "plugin_support/base/assertion.h"

#include "platform/assertion.h"

#include <string>

namespace plugin_support {

// Crash reports are searched for this exact wording, including its mistakes.

void assert_failed(std::string_view expression, std::string_view detail, std::string_view file,
                   std::int32_t line) {
    std::string text(expression);
    text.append(" not true, detail: ").append(detail);
    text.append(" file: ").append(file).append(" line: ").append(std::to_string(line));
    platform::fail(text);
}

void assert_failed_short(std::string_view expression, std::string_view file, std::int32_t line) {
    std::string text(expression);
    text.append(" not ture, file: ").append(file).append(", line: ").append(std::to_string(line));
    platform::fail(text);
}

} // namespace plugin_support
