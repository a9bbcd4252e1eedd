#include "platform/files/whole_file.h"

#include "platform/files/internal/file_replacement.h"
#include "platform/files/path.h"
#include "platform/internal/errno_table.h"

namespace platform {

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

} // namespace platform
