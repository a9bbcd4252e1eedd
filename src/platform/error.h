// The error codes that the system stores, sends, compares and displays.
#pragma once

#include <cstdint>
#include <string_view>

namespace platform {

enum error_code : std::uint32_t {
    no_error = 0,
    file_not_found = 2,
    path_not_found = 3,
    too_many_open_files = 4,
    access_denied = 5,
    invalid_handle = 6,
    not_enough_memory = 8,
    not_same_device = 17,
    write_protected = 19,
    device_not_ready = 21,
    sharing_violation = 32,
    end_of_file = 38,
    not_supported = 50,
    file_exists = 80,
    invalid_parameter = 87,
    broken_pipe = 109,
    disk_full = 112,
    insufficient_buffer = 122,
    invalid_name = 123,
    library_not_found = 126,
    export_not_found = 127,
    directory_not_empty = 145,
    already_exists = 183,
    not_a_library = 193,
    name_too_long = 206,
    file_too_large = 223,
    operation_aborted = 995,
    registry_corrupt = 1015,
    io_device_error = 1117,
    too_many_links = 1142,
    request_aborted = 1235,
    resource_not_found = 1812,
    name_unresolvable = 1921,

    socket_access_denied = 10013,
    socket_bad_address = 10014,
    socket_invalid_argument = 10022,
    socket_too_many_open = 10024,
    socket_would_block = 10035,
    socket_already_connecting = 10037,
    not_a_socket = 10038,
    socket_needs_destination = 10039,
    socket_message_too_long = 10040,
    socket_option_unknown = 10042,
    socket_protocol_not_supported = 10043,
    socket_operation_not_supported = 10045,
    socket_family_not_supported = 10047,
    socket_address_in_use = 10048,
    socket_address_not_available = 10049,
    socket_network_down = 10050,
    socket_network_unreachable = 10051,
    socket_network_reset = 10052,
    socket_connection_aborted = 10053,
    socket_connection_reset = 10054,
    socket_no_buffers = 10055,
    socket_already_connected = 10056,
    socket_not_connected = 10057,
    socket_shut_down = 10058,
    socket_timed_out = 10060,
    socket_connection_refused = 10061,
    socket_host_down = 10064,
    socket_host_unreachable = 10065,
    socket_system_failure = 10107,
    host_not_found = 11001,
};

// Returns the calling thread's last error. A failing call of this layer sets it; a successful call leaves it
// unchanged unless documented otherwise.
std::uint32_t last_error();
void set_last_error(std::uint32_t code);

// Returns true if the code says that there is nothing at a path, and not only that it cannot be looked at.
constexpr bool means_missing(std::uint32_t code) {
    return code == file_not_found || code == path_not_found;
}

// Returns a sentence that explains a file error to people, or an empty text for any other code.
std::string_view error_message(std::uint32_t code);

} // namespace platform
