#include "plugins/update/update_command.h"

#include "plugin_support/host_access/setting.h"
#include "plugin_support/text/decimal.h"
#include "plugin_support/wire/packet.h"

namespace quorel {
namespace {

using plugin_support::module_setting;
using plugin_support::network_order;
using plugin_support::packet;

constexpr std::size_t command_head_length = 7;
constexpr std::uint16_t value_format = 101; // of the answer's values

} // namespace

std::size_t update_command::encoded_length() const {
    return packet::head_length + command_head_length + body_length();
}

std::size_t update_command::encode(void* buffer, std::size_t capacity) const {
    packet sent{.sequence = sequence_, .rest = std::string(command_head_length + body_length(), '\0')};
    byte_stream rest(sent.rest.data(), sent.rest.size());
    rest.write_u8(code_);
    rest.write_u32(static_cast<std::uint32_t>(module_setting.get_product_release_id()));
    rest.write_u16(1);
    write_body(rest);
    sent.encrypt();
    return store(sent.join(), buffer, capacity);
}

void update_command::decode(const void* buffer, std::size_t length) {
    packet received = packet::split({static_cast<const char*>(buffer), length});
    if (packet decrypted = received; decrypted.decrypt()) received = std::move(decrypted);
    byte_stream rest(received.rest.data(), received.rest.size());
    rest.skip(command_head_length);
    read_body(rest);
}

bool update_command::wrap_with_http() const {
    return module_setting.get_wrap_with_http();
}

std::unique_ptr<plugin_support::cmd> cmd_update_commit::create_response() const {
    return std::make_unique<cmd_update_commit_resp>();
}

std::size_t cmd_update_commit::body_length() const {
    return 27 + computer_name.size() + peer_id.size();
}

void cmd_update_commit::write_body(byte_stream& out) const {
    out.write_u32(0);
    out.write_string("");
    out.write_u16(network_order(std::uint16_t{1}));
    out.write_string(computer_name);
    out.write_string(peer_id);
    out.write_u8(100);
    out.write_u64(network_order(client_version));
}

void cmd_update_commit_resp::read_body(byte_stream& in) {
    result = network_order(in.read_u32());
    in.read_string(); // a message for people
    if (result != has_update || network_order(in.read_u16()) != value_format) return;
    for (std::uint32_t left = network_order(in.read_u32()); left > 0; --left) {
        const std::string key = in.read_string();
        std::string value = in.read_string();
        if (!key.empty()) values[key] = std::move(value);
    }
}

std::uint64_t version_number(std::string_view version) {
    std::uint64_t number = 0;
    for (int part = 0; part < 4; ++part) {
        const std::string_view text = version.substr(0, version.find('.'));
        number = number << 16 | static_cast<std::uint16_t>(plugin_support::string_to_long(std::string(text)));
        version.remove_prefix(std::min(version.size(), text.size() + 1));
    }
    return number;
}

} // namespace quorel
