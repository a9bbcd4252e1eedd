#include "sync_engine/state/account_files.h"

#include "platform/debug_text.h"
#include "platform/error.h"
#include "platform/files/access.h"

#include <string>

namespace halvesta {

void make_private(std::string_view path) {
    if (!platform::restrict_to_owner(path) && platform::last_error() != platform::file_not_found)
        log_file_error("restrict access to", path);
}

void log_file_error(std::string_view action, std::string_view path) {
    const std::uint32_t error = platform::last_error();
    platform::write_debug_text("cannot " + std::string(action) + ' ' + std::string(path) + ": error " +
                               std::to_string(error) + ". " + std::string(platform::error_message(error)));
}

} // namespace halvesta
