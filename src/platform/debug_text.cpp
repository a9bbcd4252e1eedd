#include "platform/debug_text.h"

#include <syslog.h>

namespace platform {

void write_debug_text(std::string_view text) {
    ::syslog(LOG_USER | LOG_DEBUG, "%.*s", static_cast<int>(text.size()), text.data());
}

} // namespace platform
