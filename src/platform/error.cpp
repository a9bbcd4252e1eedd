/*
 * Translates errno values into the error codes of this layer and keeps the last one for each
 * thread. A failed system call leaves its reason in errno; file_error() or socket_error() turns
 * that into a code, and set_last_error() stores it where last_error() finds it. The two tables are
 * separate because the same errno value can mean different things for a file and a socket.
 * fail_with_file_error() and report() do the storing and return a bool that callers can pass on.
 */
#include "platform/error.h"

#include "platform/internal/errno_table.h"

#include <cerrno>

namespace platform {
namespace {

// Each thread has its own copy, so a failure in one thread cannot replace the reason that another
// is about to read.
thread_local std::uint32_t last = no_error;

} // namespace

std::uint32_t last_error() {
    return last;
}

void set_last_error(std::uint32_t code) {
    last = code;
}

// Gives no_error for 0 alone; each other value gives a real error, if only through the default.
std::uint32_t file_error(int errno_value) {
    switch (errno_value) {
    case 0: return no_error;
    case ENOENT: return file_not_found;
    case ENOTDIR: return path_not_found;
    case EMFILE:
    case ENFILE: return too_many_open_files;
    case EACCES:
    case EPERM:
    case EISDIR: return access_denied;
    case EBADF: return invalid_handle;
    case ENOMEM:
    case ENOLCK: return not_enough_memory;
    case EXDEV: return not_same_device;
    case EROFS: return write_protected;
    case ENODEV:
    case ENXIO:
    case ENOMEDIUM: return device_not_ready;
    case EAGAIN: // locked by another process
    case EBUSY:
    case ETXTBSY: return sharing_violation;
    case ENOSYS:
    case ENOTTY:
    case EOPNOTSUPP: return not_supported;
    // Not already_exists: make_folder() in directory.cpp looks for EEXIST itself, before it comes
    // here, to return that code.
    case EEXIST: return file_exists;
    case EINVAL:
    case EFAULT:
    case ESPIPE: return invalid_parameter;
    case EPIPE: return broken_pipe;
    case ENOSPC:
    case EDQUOT: return disk_full;
    case EILSEQ: return invalid_name;
    case ENOTEMPTY: return directory_not_empty;
    case ENAMETOOLONG: return name_too_long;
    case EFBIG:
    case EOVERFLOW: return file_too_large;
    case ECANCELED: return operation_aborted;
    case EMLINK: return too_many_links;
    case ELOOP: return name_unresolvable;
    default: return io_device_error;
    }
}

std::uint32_t socket_error(int errno_value) {
    switch (errno_value) {
    case 0: return no_error;
    case ECANCELED: return operation_aborted;
    case EACCES:
    case EPERM: return socket_access_denied;
    case EFAULT: return socket_bad_address;
    case EINVAL: return socket_invalid_argument;
    case EMFILE:
    case ENFILE: return socket_too_many_open;
    // A file maps EAGAIN to sharing_violation, but here it only means that the call would have to
    // wait.
    case EAGAIN:
    case EINPROGRESS: return socket_would_block;
    case EALREADY: return socket_already_connecting;
    case EBADF:
    case ENOTSOCK: return not_a_socket;
    case EDESTADDRREQ: return socket_needs_destination;
    case EMSGSIZE: return socket_message_too_long;
    case ENOPROTOOPT: return socket_option_unknown;
    case EPROTONOSUPPORT:
    case EPROTOTYPE:
    case ESOCKTNOSUPPORT: return socket_protocol_not_supported;
    case EOPNOTSUPP: return socket_operation_not_supported;
    case EAFNOSUPPORT:
    case EPFNOSUPPORT: return socket_family_not_supported;
    case EADDRINUSE: return socket_address_in_use;
    case EADDRNOTAVAIL: return socket_address_not_available;
    case ENETDOWN:
    case ENODEV:
    case ENONET:
    case ENXIO: return socket_network_down;
    case ENETUNREACH: return socket_network_unreachable;
    case ENETRESET: return socket_network_reset;
    case ECONNABORTED:
    case EPROTO: return socket_connection_aborted;
    case ECONNRESET:
    case EPIPE: return socket_connection_reset; // a send after the peer has closed
    case ENOBUFS:
    case ENOMEM: return socket_no_buffers;
    case EISCONN: return socket_already_connected;
    case ENOTCONN: return socket_not_connected;
    case ESHUTDOWN: return socket_shut_down;
    case ETIMEDOUT: return socket_timed_out;
    case ECONNREFUSED: return socket_connection_refused;
    case EHOSTDOWN: return socket_host_down;
    case EHOSTUNREACH: return socket_host_unreachable;
    default: return socket_system_failure;
    }
}

// Call it right after the failure, since any later call may change errno. The result is false even
// then, which allows "return done || fail_with_file_error()".
bool fail_with_file_error() {
    set_last_error(file_error(errno));
    return false;
}

// Success leaves the stored code as it was; clearing it here would break what last_error()
// promises.
bool report(std::uint32_t error) {
    if (error != no_error) set_last_error(error);
    return error == no_error;
}

} // namespace platform
