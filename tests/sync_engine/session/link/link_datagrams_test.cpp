#include "sync_engine/session/link/link_datagrams.h"

#include "sync_engine/base/numbers.h"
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

// The service reads these too. A round trip alone would pass with any constants.
TEST(udp_scrambler, agrees_with_the_service) {
    for (const char* datagram : {"20bb0070a30983b52404b4e9c3f780bb51a00d70754c09c690470f014569d994f6",
                                 "400700eb5438a2802d70a996e186593f5ed4d4cdbf8d792e58b2535da369cb76",
                                 "60f700f5f59306604d31e85bc460c05e7b76bb3fe585cd31b5e84d13901046715b"})
        EXPECT_EQ(udp_unscramble(hex_decode(datagram)), "longer than its own key") << datagram;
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
