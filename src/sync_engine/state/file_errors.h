// Logging why files and folders cannot be changed. The reason is always that of platform::last_error().
#pragma once

#include "plugin_support/base/failure_log.h"

#include <map>
#include <string_view>

namespace halvesta {

// Returns "error 5. Access is denied."
std::string last_error_text();

// Logs "cannot ACTION PATH" with the reason.
void log_file_error(std::string_view action, std::string_view path);

// Logs the failures of paths that are tried again and again, each reason once until the path succeeds. Paths
// are as the service names them.
class path_failure_log {
public:
    // The action is one such as "creating". Leaves last_error() as it is.
    void note_failure(std::string_view action, std::u16string_view path);
    void note_success(std::u16string_view path);

private:
    std::map<std::u16string, plugin_support::failure_log, std::less<>> logs_; // of the paths that have failed
};

} // namespace halvesta
