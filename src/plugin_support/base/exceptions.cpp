#include "plugin_support/base/exceptions.h"

namespace plugin_support {

std::string with_error_code(const std::string& text, std::int32_t code) {
    return text + ", error code: " + std::to_string(static_cast<std::uint32_t>(code));
}

} // namespace plugin_support
