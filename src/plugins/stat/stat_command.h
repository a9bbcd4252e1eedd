// The framing of the commands of the statistics protocol. Behind a packet's head
// (plugin_support/wire/packet.h) there is, all of it encrypted:
//
//     0  release id of the client, 32 bits
//     4  0x0100 if the fields are compressed, else 0, 16 bits
//     6  command code, 16 bits
//     8  fields
//
// Numbers are little-endian, and so is the 32-bit length before each string.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

namespace zu_stat {

struct stat_command {
    enum command_code : std::uint16_t { report_statistic = 1, report_statistic_resp = 2 };
    static constexpr std::size_t header_length = 20; // with the packet's head

    std::uint32_t sequence = 0;
    std::uint32_t release_id = 0;
    bool compressed = true;
    std::uint16_t code = 0;
    std::string fields;

    std::string encode() const;
    // Throws if the packet is cut short or damaged, or was encrypted with another constant.
    static stat_command decode(std::string_view bytes);

    // Returns the header for logs. The parameters follow it.
    std::string describe(std::string_view name) const;
};

} // namespace zu_stat
