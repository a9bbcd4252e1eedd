#include "platform/files/internal/folder_move.h"

#include "platform/error.h"
#include "platform/files/internal/file_access.h"
#include "platform/files/internal/file_copy.h"
#include "platform/files/internal/folder_reader.h"
#include "platform/files/internal/name_change.h"
#include "platform/internal/errno_table.h"

#include <cerrno>
#include <string>
#include <vector>

namespace platform {
namespace {

unique_descriptor open_folder(entry_name folder) {
    return unique_descriptor(
        openat(folder.folder, folder.name, O_RDONLY | O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC));
}

std::uint32_t move_entry(entry_name from, entry_name to) {
    const std::uint32_t error = rename_entry(from, to, if_exists::fail);
    return error == not_same_device && is_directory(from) ? move_folder_content(from, to) : error;
}

// Moves everything in the open folder `source` to another one, also what is saved there meanwhile, and
// removes it under its name. It gives up if that goes on, or if another folder has the name by then.
std::uint32_t empty_folder(entry_name name, int source, int target) {
    constexpr int max_rounds = 100;
    for (int round = 1;; ++round) {
        std::vector<std::string> names;
        const unique_descriptor listed = open_folder({source, "."});
        const auto add = [&](std::string_view found, unsigned char) { names.emplace_back(found); };
        if (!listed || !read_names(listed.get(), add)) return file_error(errno);
        for (const std::string& each : names) {
            const std::uint32_t error = move_entry({source, each.c_str()}, {target, each.c_str()});
            if (error != no_error && error != file_not_found) return error;
        }
        const std::uint32_t error = result_of(unlinkat(name.folder, name.name, AT_REMOVEDIR));
        if (error != directory_not_empty || round == max_rounds) return error;
    }
}

} // namespace

std::uint32_t move_folder_content(entry_name from, entry_name to) {
    // Only on the same volume a new folder can be renamed to the target.
    const std::string temporary = temporary_beside(from.name);
    const entry_name made{from.folder, temporary.c_str()};
    const unique_descriptor source = open_folder(from);
    if (!source || mkdirat(made.folder, made.name, 0700) != 0) return file_error(errno);
    const unique_descriptor target = open_folder(made);
    std::uint32_t error = target && copy_access(link_to(source.get()), link_to(target.get()))
                              ? rename_entry(made, to, if_exists::fail)
                              : file_error(errno);
    if (error != no_error) {
        unlinkat(made.folder, made.name, AT_REMOVEDIR);
        return error;
    }
    error = empty_folder(from, source.get(), target.get());
    if (error != no_error) empty_folder(to, target.get(), source.get());
    return error;
}

} // namespace platform
