// Error numbers as the system stores, sends, compares and shows them.
#pragma once

#include <cstdint>

namespace platform {

enum error_code : std::uint32_t {
    no_error = 0,
    file_not_found = 2,
    path_not_found = 3,
    too_many_open_files = 4,
    access_denied = 5,
    invalid_handle = 6,
    not_enough_memory = 8,
    no_more_files = 18,
    sharing_violation = 32,
    end_of_file = 38,
    file_exists = 80,
    invalid_parameter = 87,
    disk_full = 112,
    insufficient_buffer = 122,
    directory_not_empty = 145,
    already_exists = 183,
    name_too_long = 206,
    wait_timed_out = 258,
    operation_aborted = 995,
    io_pending = 997,
    request_aborted = 1235,

    socket_would_block = 10035,
    socket_message_too_long = 10040,
    socket_address_in_use = 10048,
    socket_connection_aborted = 10053,
    socket_connection_reset = 10054,
    socket_not_connected = 10057,
    socket_timed_out = 10060,
    socket_connection_refused = 10061,
    socket_host_unreachable = 10065,
    host_not_found = 11001,
};

// The reason of the calling thread's last failure. Calls of this layer that fail leave it here; those that
// succeed leave it alone unless they say otherwise.
std::uint32_t last_error();
void set_last_error(std::uint32_t code);

} // namespace platform
