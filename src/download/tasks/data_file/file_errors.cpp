/*
 * Turns a system error from creating or resizing a download's file into a task error and lines on
 * the task's channel. The system's own text goes out first; then the error, the wanted size and
 * the volume's file system together decide the result.
 */
#include "download/tasks/data_file/file_errors.h"

#include "platform/error.h"
#include "platform/files/volume.h"

namespace ferrant {
namespace {

constexpr std::int32_t system_error_message = 151;
constexpr std::uint64_t too_large_for_fat = std::uint64_t{4} << 30;

} // namespace

void report_system_error(const task_event_channel& channel, std::uint32_t error) {
    // An error without a system text leaves no line.
    if (const std::string_view text = platform::error_message(error); !text.empty())
        channel.add_message(line_level::error, system_error_message, std::string(text), {});
}

task_error creation_error(std::uint32_t error, std::uint64_t size, std::string_view file_system) {
    const bool lacks_room = error == platform::disk_full || error == platform::file_too_large;
    // Exactly 4 GiB already counts as too large. A full disk with 5 GiB wanted on FAT32 gives
    // error_too_large_for_fat32, with 1 GiB error_disk_full.
    if (lacks_room && size >= too_large_for_fat) {
        if (file_system.starts_with("FAT32")) return error_too_large_for_fat32;
        if (file_system.starts_with("FAT16")) return error_too_large_for_fat16;
    }
    return error == platform::disk_full ? error_disk_full : error_cannot_write;
}

task_error report_creation_error(const task_event_channel& channel, std::uint32_t error, std::uint64_t size,
                                 const std::string& path) {
    report_system_error(channel, error);
    const auto volume = platform::get_volume_info(path);
    const task_error result = creation_error(error, size, volume ? volume->file_system : "");
    // Either result needs a file system name, so volume is set here.
    if (result == error_too_large_for_fat32 || result == error_too_large_for_fat16)
        channel.add_text(line_level::error,
                         "本地磁盘(" + path.substr(0, 2) + ")的文件系统为" + volume->file_system +
                             "格式,不支持建立4G及以上大小的文件,建议您尝试下载到其它NTFS格式磁盘分区",
                         {});
    return result;
}

} // namespace ferrant
