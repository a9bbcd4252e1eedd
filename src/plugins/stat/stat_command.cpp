#include "plugins/stat/stat_command.h"

#include "plugin_support/wire/byte_stream.h"
#include "plugin_support/wire/packet.h"

namespace zu_stat {
namespace {

using plugin_support::byte_stream;
using plugin_support::packet;

constexpr std::uint16_t compressed_flag = 0x0100;

std::uint16_t flags_of(const stat_command& command) {
    return command.compressed ? compressed_flag : 0;
}

} // namespace

std::string stat_command::encode() const {
    packet packet{.sequence = sequence, .rest = std::string(header_length - packet::head_length, '\0')};
    byte_stream header(packet.rest.data(), packet.rest.size());
    header.write_u32(release_id);
    header.write_u16(flags_of(*this));
    header.write_u16(code);
    packet.rest += compressed ? plugin_support::compress_fields(fields) : fields;
    packet.encrypt();
    return packet.join();
}

stat_command stat_command::decode(std::string_view bytes) {
    packet packet = packet::split(bytes);
    if (!packet.decrypt()) throw plugin_support::p2p_cmd_exception("the reply cannot be decrypted");
    byte_stream header(packet.rest.data(), packet.rest.size());
    stat_command command{.sequence = packet.sequence, .release_id = header.read_u32()};
    command.compressed = header.read_u16() == compressed_flag;
    command.code = header.read_u16();
    command.fields = packet.rest.substr(header_length - packet::head_length);
    if (command.compressed) command.fields = plugin_support::uncompress_fields(command.fields);
    return command;
}

std::string stat_command::describe(std::string_view name) const {
    const auto number = [](std::uint32_t value) { return std::to_string(static_cast<std::int32_t>(value)); };
    std::string text = "Version: " + number(packet::protocol_version);
    text += "\r\nSequence: " + number(sequence);
    text += "\r\n_body_len: " + std::to_string(header_length - packet::head_length + fields.size());
    text += "\r\nClient Version:" + number(release_id);
    text += "(" + number(release_id >> 16) + "," + number(release_id & 0xFFFF) + ")";
    text += "\r\nneed compress: " + number(flags_of(*this));
    text += "\r\nCommands: " + number(code) + "[";
    return text.append(name).append("]\r\nParameters: \n");
}

} // namespace zu_stat
