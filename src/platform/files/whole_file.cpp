#include "platform/files/whole_file.h"

#include "platform/error.h"
#include "platform/files/internal/file_object.h"
#include "platform/files/internal/file_replacement.h"
#include "platform/files/internal/name_change.h"
#include "platform/files/path.h"
#include "platform/internal/errno_table.h"

#include <cerrno>

namespace platform {
namespace {

// Creates the temporary file and claims it for writing alone. One that a crash left behind is deleted first.
std::uint32_t claim_temporary(entry_name temporary, file_object& file) {
    const auto create = [&] {
        return unique_descriptor(
            openat(temporary.folder, temporary.name, O_RDWR | O_CREAT | O_EXCL | O_CLOEXEC, 0600));
    };
    unique_descriptor made = create();
    if (!made && errno == EEXIST) {
        const std::uint32_t error = unlink_entry(temporary);
        if (error != no_error && error != file_not_found) return error;
        made = create();
    }
    if (!made) return errno == EEXIST ? sharing_violation : file_error(errno);
    const open_options alone{.access = access_read | access_write, .share = share_read};
    if (const std::uint32_t error = file.open(std::move(made), alone)) return error;
    // Until it was claimed, somebody else could take it for a leftover.
    return name_refers_to(file.id(), temporary.folder, temporary.name) ? no_error : sharing_violation;
}

std::uint32_t write_content(file_object& file, std::string_view content, flushing flush) {
    void* const bytes = const_cast<char*>(content.data());
    const std::uint32_t error = file.write(0, {{&bytes, 1}, content.size()}).error;
    return error == no_error && flush == flushing::now ? file.flush() : error;
}

// Writes a temporary file and renames it to the place. It is claimed before it gets the name, so the name
// never leads to an unclaimed file. Returns it open, or nothing with last_error() set.
unique_handle put_in_place(const native_place& place, std::string_view content, if_exists existing,
                           flushing flush) {
    const std::string temporary_name = temporary_name_of(place.name());
    const entry_name temporary{place.folder(), temporary_name.c_str()};
    auto file = std::make_shared<file_object>();
    if (!report(claim_temporary(temporary, *file))) return {};

    std::uint32_t error = write_content(*file, content, flush);
    if (error == no_error) error = rename_claimed(temporary, {place.folder(), place.name()}, existing);
    if (error == no_error) return unique_handle(add_object(std::move(file)));
    unlinkat(temporary.folder, temporary.name, 0);
    set_last_error(error == already_exists ? file_exists : error);
    return {};
}

} // namespace

std::optional<std::string> read_whole_file(std::string_view path) {
    const auto native = native_path(path);
    if (!native) return std::nullopt;
    auto content = read_native_file(*native);
    if (!content) fail_with_file_error();
    return content;
}

bool write_whole_file(std::string_view path, std::string_view content) {
    const auto native = native_path(path);
    if (!native) return false;
    file_replacement file(*native);
    return file.finish(content) || fail_with_file_error();
}

bool change_whole_file(std::string_view path, const std::function<std::string(const std::string&)>& change) {
    const auto native = native_path(path);
    if (!native) return false;
    file_replacement file(*native);
    if (!file) return fail_with_file_error();
    const auto old = file.read_old();
    if (!old && errno != ENOENT) return fail_with_file_error();
    const std::string changed = change(old.value_or(""));
    return changed == old.value_or("") || file.finish(changed) || fail_with_file_error();
}

unique_handle create_whole_file(std::string_view path, std::string_view content, flushing flush) {
    const auto place = locate(path);
    // Checked first, because the temporary file belongs to the writer of an existing file.
    if (!place || !report(place->exists() ? file_exists : no_error)) return {};
    unique_handle file = put_in_place(*place, content, if_exists::fail, flush);
    if (!file || flush == flushing::left_to_system || report(flush_name(*place))) return file;
    unlinkat(place->folder(), place->name(), 0);
    return {};
}

bool replace_whole_file(unique_handle& file, std::string_view path, std::string_view content) {
    const auto place = locate(path);
    if (!place) return false;
    unique_handle replacement = put_in_place(*place, content, if_exists::replace, flushing::now);
    if (!replacement) return false;
    file = std::move(replacement);
    return report(flush_name(*place));
}

bool delete_whole_file(std::string_view path) {
    const auto place = locate(path);
    if (!place) return false;
    const std::uint32_t error = unlink_entry({place->folder(), place->name()});
    if (error != no_error && error != file_not_found)
        return report(error); // its writer may be using the temporary file
    const std::string temporary_name = temporary_name_of(place->name());
    const std::uint32_t temporary_error = unlink_entry({place->folder(), temporary_name.c_str()});
    // One that is in use belongs to a writer that is just creating the file anew.
    const bool temporary_is_gone = temporary_error == file_not_found || temporary_error == name_too_long ||
                                   temporary_error == sharing_violation;
    return report(error != no_error || temporary_is_gone ? error : temporary_error);
}

} // namespace platform
