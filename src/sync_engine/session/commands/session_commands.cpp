#include "sync_engine/session/commands/session_commands.h"

#include "plugin_support/machine/address_text.h"

namespace halvesta {
namespace {

std::string read_address(byte_stream& in) {
    return plugin_support::ip_to_string(in.read_u32());
}

} // namespace

void getstring_answer::read(byte_stream& in) {
    read_field(in, result);
    if (result != 0) return;
    read_fields(in, token, user_id);
    set_user_id(user_id);
}

void login_answer::read(byte_stream& in) {
    read_field(in, result);
    if (result != 0) return;
    std::uint32_t unused;
    std::string unused_text;
    read_fields(in, session_id, unused, total_space, used_space, download_url, unused_text);
}

void authcode_answer::read(byte_stream& in) {
    read_field(in, result);
    if (result == 0) read_field(in, code);
}

void ping_answer::read(byte_stream& in) {
    read_field(in, result);
    if (result != 0) return;
    server_address = read_address(in);
    read_fields(in, root_version, total_space, used_space, display);
}

void keep_alive_answer::read(byte_stream& in) {
    read_field(in, change);
    if (change == 0) return;
    server_address = read_address(in);
    read_field(in, ports);
}

} // namespace halvesta
