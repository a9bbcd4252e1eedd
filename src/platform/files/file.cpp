/*
 * Opens files by path and carries out the reads, writes, flushes and size or time changes asked
 * for through a handle. An open looks the path up, opens a descriptor according to what the
 * look-up found, enters it in the share table, and only then truncates; if the name changed in
 * between, it starts again from the look-up. The finished object goes into the object table, and
 * the handle functions find it there and turn its error codes into a result and the last error.
 */
#include "platform/files/file.h"

#include "platform/files/internal/file_object.h"
#include "platform/files/internal/file_status.h"
#include "platform/files/internal/native_place.h"
#include "platform/internal/errno_table.h"

#include <cerrno>
#include <fcntl.h>

namespace platform {
namespace {

bool creates_file(std::uint32_t disposition) {
    return disposition == create_new || disposition == create_always || disposition == open_always;
}

bool truncates_file(std::uint32_t disposition) {
    return disposition == create_always || disposition == truncate_existing;
}

// The list refers to the caller's pointer variable itself, hence the reference: that variable must
// live until the transfer ends.
page_list one_page(void* const& buffer, std::size_t size) {
    return {{&buffer, 1}, size};
}

} // namespace

// Relies on what the look-up recorded, which may be out of date, and returns the error without
// setting the last one, so that open_path can decide whether to retry.
std::uint32_t open_at(const native_place& place, const open_options& how, file_object& opened) {
    const bool creates = !place.exists();
    if (creates && !creates_file(how.disposition)) return file_not_found;
    if (!creates && how.disposition == create_new) return file_exists;
    // O_NONBLOCK, because opening a pipe or device must not hang.
    int flags = access_mode(how.access) | O_NONBLOCK | O_NOCTTY;
    // O_EXCL makes the open fail if the name has appeared since the look-up. Otherwise
    // create_always would take that file for a new one and skip the truncation below.
    if (creates) flags |= O_CREAT | O_EXCL;
    if (how.flags & flag_open_directories && S_ISDIR(place.status().stx_mode)) {
        // Linux cannot open a folder for writing, so check the write permission instead.
        if (how.access & any_write_access && faccessat(place.folder(), place.name(), W_OK, AT_EACCESS) != 0)
            return file_error(errno);
        flags = O_RDONLY | O_DIRECTORY;
    }
    unique_descriptor file = place.open(flags, 0666);
    if (!file) return file_error(errno);
    if (const std::uint32_t error = opened.open(std::move(file), how)) return error;
    // Until it was in the share table, the file could have been deleted, moved or replaced.
    if (!name_refers_to(opened.id(), place.folder(), place.name())) return file_not_found;
    // Truncate only now that the share modes have been checked.
    return !creates && truncates_file(how.disposition) ? opened.resize(0) : no_error;
}

opened_file open_path(const path_argument& path, open_options how) {
    // Truncating is writing, even if the caller asked only to read: 0x80000000 becomes 0x80000002.
    if (truncates_file(how.disposition)) how.access |= access_write_data;
    for (int tries = 100;; --tries) { // others may keep creating and deleting the file
        auto place = locate(path);
        if (!place) return {};
        auto file = std::make_shared<file_object>();
        const std::uint32_t error = open_at(*place, how, *file);
        if (error == no_error) return {std::move(file), std::move(place)};
        // The file may have been created or deleted between the look-up and the open.
        const bool lost_race = error == file_exists      ? !place->exists()
                               : error == file_not_found ? place->exists() || creates_file(how.disposition)
                                                         : false;
        // With create_new, file_exists is final if the look-up already saw the file, but is
        // retried if it saw none. With open_existing, file_not_found is retried only if the
        // look-up saw a file. After 100 retries the error is reported.
        if (lost_race && tries > 0) continue;
        set_last_error(error);
        return {};
    }
}

unique_handle open_file(const path_argument& path, const open_options& how) {
    opened_file opened = open_path(path, how);
    if (!opened.file) return {};
    const bool opens_or_creates = how.disposition == create_always || how.disposition == open_always;
    // The place still holds the state from before the open, so a file that this call created
    // counts as missing here.
    set_last_error(opens_or_creates && opened.place->exists() ? already_exists : no_error);
    return unique_handle(add_object(std::move(opened.file)));
}

std::optional<std::size_t> read_at(handle file, std::uint64_t position, const page_list& memory) {
    const auto object = find<file_object>(file);
    if (!object) return {};
    const transfer_result result = object->read(position, memory);
    // Reaching the end is a success with fewer bytes: 4096 requested at position 1000 of a
    // 1500-byte file return 500.
    if (result.error != end_of_file && !report(result.error)) return {};
    return result.bytes;
}

std::optional<std::size_t> read_at(handle file, std::uint64_t position, void* buffer, std::size_t size) {
    return read_at(file, position, one_page(buffer, size));
}

bool write_at(handle file, std::uint64_t position, const page_list& memory) {
    const auto object = find<file_object>(file);
    return object && report(object->write(position, memory).error);
}

bool write_at(handle file, std::uint64_t position, const void* data, std::size_t size) {
    // A page_list has one pointer type for both directions, so const must go. The pointer needs a
    // name because the list refers to it.
    void* const buffer = const_cast<void*>(data);
    return write_at(file, position, one_page(buffer, size));
}

bool flush(handle file) {
    const auto object = find<file_object>(file);
    return object && report(object->flush());
}

// Only starts the write-out and ignores errors, so flush is still needed before the data can be
// relied on. A size of 0 means up to the end of the file.
void begin_flush(handle file, std::uint64_t position, std::size_t size) {
    if (const auto object = find<file_object>(file))
        sync_file_range(object->descriptor(), static_cast<off_t>(position), static_cast<off_t>(size),
                        SYNC_FILE_RANGE_WRITE);
}

bool resize(handle file, std::uint64_t size) {
    const auto object = find<file_object>(file);
    return object && report(object->resize(size));
}

bool reserve(handle file, std::uint64_t size) {
    const auto object = find<file_object>(file);
    return object && report(object->reserve(size));
}

std::optional<file_info> get_file_info(handle file) {
    const auto object = find<file_object>(file);
    if (!object) return {};
    struct ::statx status;
    // AT_EMPTY_PATH examines the open descriptor, so this works even after the file was renamed or
    // deleted.
    if (statx(object->descriptor(), "", AT_EMPTY_PATH, wanted_status, &status) != 0) {
        fail_with_file_error();
        return {};
    }
    return to_file_info(status, "");
}

bool set_file_times(handle file, std::optional<file_time> accessed, std::optional<file_time> written) {
    const auto object = find<file_object>(file);
    if (!object) return false;
    constexpr timespec unchanged{.tv_sec = 0, .tv_nsec = UTIME_OMIT};
    // futimens expects the access time first, then the write time. UTIME_OMIT keeps a time that
    // was not given.
    const timespec times[] = {accessed ? to_timespec(*accessed) : unchanged,
                              written ? to_timespec(*written) : unchanged};
    return futimens(object->descriptor(), times) == 0 || fail_with_file_error();
}

} // namespace platform
