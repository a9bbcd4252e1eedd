#include "sync_engine/session/link/link_datagrams.h"

#include "sync_engine/session/link/udp_scrambler.h"

namespace halvesta {
namespace {

constexpr std::size_t max_datagram = 1500;

// Returns the command if the bytes are one of this class.
template <class Command>
std::optional<server_datagram> decode_as(std::string_view bytes) {
    if (bytes.size() < 2 || static_cast<std::uint8_t>(bytes[1]) != Command::command_code) return std::nullopt;
    try {
        Command command;
        command.decode(bytes.data(), bytes.size());
        return command;
    } catch (const std::exception&) {
        return std::nullopt; // anybody can send anything
    }
}

} // namespace

std::optional<std::string> encode_datagram(const cmd& command, std::int32_t scramble_type) {
    if (command.encoded_length() + max_scrambler_header > max_datagram) return std::nullopt;
    char bytes[max_datagram];
    return udp_scramble(scramble_type, {bytes, command.encode(bytes, sizeof bytes)});
}

std::optional<server_datagram> decode_datagram(std::string_view datagram) {
    const std::optional<std::string> unscrambled = udp_unscramble(datagram);
    if (unscrambled) datagram = *unscrambled;
    if (auto answer = decode_as<cmd_halvesta_keep_alive_resp>(datagram)) return answer;
    return decode_as<cmd_halvesta_svr_notify_update>(datagram);
}

} // namespace halvesta
