/*
 * Turns the platform's last error into log text, for single failures and for paths that are
 * retried.
 */
#include "sync_engine/state/file_errors.h"

#include "platform/error.h"
#include "platform/text/text.h"

namespace halvesta {

std::string last_error_text() {
    const std::uint32_t error = platform::last_error();
    return "error " + std::to_string(error) + ". " + std::string(platform::error_message(error));
}

void log_file_error(std::string_view action, std::string_view path) {
    // Read first, before other calls can replace the last error.
    const std::string reason = last_error_text();
    platform::write_debug_text("cannot " + std::string(action) + ' ' + std::string(path) + ": " + reason);
}

void path_failure_log::note_failure(std::string_view action, std::u16string_view path) {
    const std::uint32_t error = platform::last_error();
    const std::string subject = std::string(action) + ' ' + platform::to_utf8(path);
    // A path that has failed before keeps its log, and so the action named at its first failure,
    // until it succeeds.
    logs_.try_emplace(std::u16string(path), subject).first->second.note_failure(last_error_text());
    platform::set_last_error(error);
}

void path_failure_log::note_success(std::u16string_view path) {
    const auto found = logs_.find(path);
    // Forgets the reasons logged, so the same failure is logged anew next time.
    if (found != logs_.end()) logs_.erase(found);
}

} // namespace halvesta
