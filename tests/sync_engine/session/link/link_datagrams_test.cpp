#include "sync_engine/session/link/link_datagrams.h"

#include "sync_engine/session/link/udp_scrambler.h"

#include <gtest/gtest.h>
#include <set>

namespace halvesta {
namespace {

TEST(udp_scrambler, restores_the_payload_with_either_length_of_header) {
    const std::string payload = std::string(300, '\0') + "payload\xFF";
    for (const int type : {1, 2, 3}) {
        std::set<std::size_t> header_lengths;
        for (int round = 0; round < 64; ++round) {
            const std::string datagram = udp_scramble(type, payload);
            EXPECT_EQ(datagram[0] >> 5, type);
            EXPECT_FALSE(datagram.ends_with(payload));
            EXPECT_EQ(udp_unscramble(datagram), payload);
            header_lengths.insert(datagram.size() - payload.size());
        }
        EXPECT_EQ(header_lengths, (std::set<std::size_t>{9, 10}));
    }
    for (const int type : {0, 4, -1}) EXPECT_EQ(udp_scramble(type, payload), payload);
}

TEST(udp_scrambler, recognises_only_a_whole_and_valid_header) {
    const std::string header = udp_scramble(2, "");
    EXPECT_EQ(udp_unscramble(header), "");
    for (std::size_t length = 0; length < header.size(); ++length)
        EXPECT_EQ(udp_unscramble(header.substr(0, length)), std::nullopt);
    for (const std::size_t at : {std::size_t{0}, header.size() - 2, header.size() - 1}) {
        std::string damaged = header;
        damaged[at] ^= 0x40;
        EXPECT_EQ(udp_unscramble(damaged), std::nullopt) << at;
    }
}

TEST(link_datagrams, a_command_that_does_not_fit_is_refused) {
    this_client.peer_id = "0123456789ABCDEF";
    cmd_halvesta_keep_alive command;
    command.session_id.resize(1490 - command.encoded_length());
    EXPECT_LE(encode_datagram(command, 1).value().size(), 1500);
    command.session_id += 'x';
    EXPECT_EQ(encode_datagram(command, 1), std::nullopt);
}

} // namespace
} // namespace halvesta
