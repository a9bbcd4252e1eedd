/*
 * Holds the English sentences for error codes, as views of string literals that stay valid for the
 * whole run and need no release.
 */
#include "platform/error.h"

namespace platform {

std::string_view error_message(std::uint32_t code) {
    switch (code) {
    case file_not_found: return "The file does not exist.";
    // Also what people see when a file stands where the path needs a folder, because file_error()
    // turns ENOTDIR into this code.
    case path_not_found: return "The folder does not exist.";
    case too_many_open_files: return "Too many files are open.";
    case access_denied: return "Access is denied.";
    case invalid_handle: return "The file is not open.";
    case not_enough_memory: return "There is not enough memory.";
    case not_same_device: return "The folder cannot be moved to another disk.";
    case write_protected: return "The disk is read-only.";
    case device_not_ready: return "The disk is not ready.";
    // Covers EBUSY and ETXTBSY besides locks, so the file may also be a program that is running.
    case sharing_violation: return "The file is in use.";
    case end_of_file: return "The file ends too early.";
    case not_supported: return "The disk does not support this operation.";
    case file_exists:
    case already_exists: return "A file of that name already exists.";
    case invalid_parameter: return "A parameter is not valid.";
    case disk_full: return "There is not enough space on the disk.";
    case invalid_name: return "The name is not valid.";
    case library_not_found: return "The library does not exist.";
    case not_a_library: return "The library cannot be loaded.";
    case directory_not_empty: return "The folder is not empty.";
    case name_too_long: return "The name is too long.";
    case file_too_large: return "The file is too large for the disk.";
    case operation_aborted:
    case request_aborted: return "The operation was cancelled.";
    case io_device_error: return "The disk reported an input/output error.";
    case too_many_links: return "The file has too many names.";
    case name_unresolvable: return "The path leads through too many links, or one that must not be followed.";
    // Socket codes end here, and so do no_error and broken_pipe, although file_error() can return
    // both of these. A caller that shows the text must be ready for an empty one.
    default: return {};
    }
}

} // namespace platform
