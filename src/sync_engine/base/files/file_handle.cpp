#include "sync_engine/base/files/file_handle.h"

#include "platform/error.h"

namespace halvesta::file_util {
namespace {

// Returns the platform's disposition, or 0 if the flags name none.
std::uint32_t disposition_of(std::uint32_t flags) {
    if (flags & truncate_existing) return platform::truncate_existing;
    if (flags & create_or_replace) return platform::create_always;
    if (flags & open_or_create) return platform::open_always;
    if (flags & create_if_absent) return platform::create_new;
    if (flags & open_if_exists) return platform::open_existing;
    return 0;
}

platform::open_options options_of(std::uint32_t flags) {
    const auto choose = [flags](std::uint32_t flag, std::uint32_t set, std::uint32_t clear = 0) {
        return flags & flag ? set : clear;
    };
    platform::open_options how;
    how.disposition = disposition_of(flags);
    how.access = choose(access_read, platform::access_read) | choose(access_write, platform::access_write) |
                 choose(access_write_attributes, platform::access_write_attributes);
    how.share = choose(deny_read, 0, platform::share_read) | choose(deny_write, 0, platform::share_write) |
                choose(deny_delete, 0, platform::share_delete);
    how.flags = choose(delete_when_closed, platform::flag_delete_on_close);
    return how;
}

std::int32_t error_of(std::uint32_t reason) {
    switch (reason) {
    case platform::sharing_violation: return open_in_use;
    case platform::file_exists: return open_exists;
    case platform::file_not_found: return open_not_found;
    case platform::access_denied: return open_access_denied;
    default: return open_failed;
    }
}

} // namespace

scoped_handle open_file(const platform::path_argument& path, std::uint32_t flags, bool* created,
                        std::int32_t* error) {
    const platform::open_options how = options_of(flags);
    if (how.disposition == 0) return {};
    scoped_handle file = platform::open_file(path, how);
    const std::uint32_t reason = platform::last_error();
    if (created && file) {
        if (flags & open_or_create)
            *created = reason != platform::already_exists;
        else if (flags & (create_if_absent | create_or_replace))
            *created = true;
    }
    if (error) *error = file ? open_ok : error_of(reason);
    return file;
}

std::int32_t read_file_at(platform::handle file, std::uint64_t offset, void* buffer, std::uint32_t size) {
    const auto bytes = platform::read_at(file, offset, buffer, size);
    return bytes ? static_cast<std::int32_t>(*bytes) : -1;
}

std::int32_t write_file_at(platform::handle file, std::uint64_t offset, const void* data,
                           std::uint32_t size) {
    return platform::write_at(file, offset, data, size) ? static_cast<std::int32_t>(size) : -1;
}

bool set_handle_times(platform::handle file, time_value last_accessed, time_value last_modified) {
    return platform::set_file_times(file, time_to_file_time(last_accessed), time_to_file_time(last_modified));
}

bool get_file_info_by_handle(platform::handle file, file_info& info) {
    const auto found = platform::get_file_info(file);
    if (found) info = file_info(*found);
    return found.has_value();
}

} // namespace halvesta::file_util
