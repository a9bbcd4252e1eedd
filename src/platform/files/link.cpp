#include "platform/files/file.h"
#include "platform/files/internal/file_copy.h"
#include "platform/files/internal/native_place.h"
#include "platform/files/path.h"
#include "platform/internal/errno_table.h"

#include <unistd.h>

namespace platform {

bool create_link(std::string_view path, std::string_view target) {
    const auto native_target = native_path(target);
    const auto place = native_target ? locate(path) : std::nullopt;
    if (!place) return false;
    const unique_descriptor folder = place->open_parent();
    const std::string temporary = temporary_name(), name(last_name(place->name()));
    if (!folder || symlinkat(native_target->c_str(), folder.get(), temporary.c_str()) != 0)
        return fail_with_file_error();
    if (renameat(folder.get(), temporary.c_str(), folder.get(), name.c_str()) == 0) return true;
    fail_with_file_error();
    unlinkat(folder.get(), temporary.c_str(), 0);
    return false;
}

} // namespace platform
