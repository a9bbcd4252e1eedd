#include "sync_engine/state/preferences/ini_file.h"

#include "platform/settings/profile.h"
#include "sync_engine/state/account_files.h"
#include "sync_engine/state/file_errors.h"

namespace halvesta {

void ini_file::open(const file_path& file, std::string_view section) {
    const std::lock_guard guard(lock_);
    file_ = file.utf8();
    section_ = section;
    if (is_open()) make_private(file_); // a new file is private, and a rewritten one keeps its permissions
}

void ini_file::close() {
    const std::lock_guard guard(lock_);
    file_.clear();
    section_.clear();
}

std::optional<std::string> ini_file::find(std::string_view key) const {
    const std::lock_guard guard(lock_);
    return is_open() ? platform::read_profile(file_, section_, key) : std::nullopt;
}

std::string ini_file::read_string(std::string_view key, std::string_view fallback) const {
    return find(key).value_or(std::string(fallback));
}

bool ini_file::write_string(std::string_view key, std::string_view value) {
    const std::lock_guard guard(lock_);
    if (!is_open()) return false;
    if (platform::write_profile(file_, section_, key, value)) return true;
    log_file_error("write " + std::string(key) + " to", file_);
    return false;
}

} // namespace halvesta
